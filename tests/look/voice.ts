import { type Screen } from './steps';

export const voiceScreens: Record<string, Screen> = {};
