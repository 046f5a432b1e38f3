import { type Screen } from './steps';

export const filesScreens: Record<string, Screen> = {};
