import { ChatScreen, chatScreenDefs, ImageScreen } from '../../chats/screens';
import { instagramScreens } from '../../instagram/screens';
import { telegramScreens } from '../../telegram/screens';
import { EmptyPane } from './empty-pane';
import { settingsScreenDefs } from './pages';
import { chatKey, targetOf, type ShellRegion } from './routes';
import type { ScreenDef } from './stack';

/** Every screen of the signed-in window. */
const screens: readonly ScreenDef[] = [
  { name: 'Chats', component: EmptyPane, headerShown: false },
  { name: 'Chat', component: ChatScreen },
  { name: 'Image', component: ImageScreen },
  ...chatScreenDefs,
  ...settingsScreenDefs,
  ...telegramScreens,
  ...instagramScreens,
].map((screen) => {
  // A chat's entry must never be handed another chat: what was typed would go to the wrong people.
  const isChat = chatKey(screen.name) !== null;
  return isChat ? { ...screen, getId: (params) => chatKey(screen.name, params) ?? '' } : screen;
});

export const screensOf = (region: ShellRegion): readonly ScreenDef[] => screens.filter(({ name }) => targetOf(name) === region);
export const hasScreen = (name: string): boolean => screens.some((screen) => screen.name === name);
