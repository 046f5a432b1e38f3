import { type Screen } from './steps';

export const secretsScreens: Record<string, Screen> = {};
