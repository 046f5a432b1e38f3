import { telegramCallScreens } from '../../calls/screens';
import { ChatScreen, chatScreenDefs, ImageScreen } from '../../chats/screens';
import { instagramScreens } from '../../instagram/screens';
import { telegramScreens } from '../../telegram/screens';
import { EmptyPane } from './empty-pane';
import { settingsScreenDefs } from './settings/pages';
import { chatKey } from './routes';
import type { RouteName, ScreenDef, ShellRegion } from '../stack';

/** Every screen of the signed-in window. */
const declared = [
  { name: 'Chats', region: 'pane', component: EmptyPane, headerShown: false },
  { name: 'Chat', region: 'pane', component: ChatScreen },
  { name: 'Image', region: 'pane', component: ImageScreen },
  ...telegramCallScreens,
  ...chatScreenDefs,
  ...settingsScreenDefs,
  ...telegramScreens,
  ...instagramScreens,
] satisfies readonly ScreenDef[];

/** Checks at compile time that every route name has a screen: without one it would open nothing. */
type _NoneIsMissing<Missing extends never = Exclude<RouteName, (typeof declared)[number]['name']>> = Missing;

const screens = declared.map((screen: ScreenDef): ScreenDef => {
  // An entry must never be reused for another chat: the text that was typed there would go to the wrong people.
  const isChat = chatKey(screen.name) !== null;
  return isChat ? { ...screen, getId: (params) => chatKey(screen.name, params) ?? '' } : screen;
});

export const screensOf = (region: ShellRegion): readonly ScreenDef[] => screens.filter((screen) => screen.region === region);
export const screenNamed = (name: string): ScreenDef | undefined => screens.find((screen) => screen.name === name);
