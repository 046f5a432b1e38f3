import type { ScreenDef, ScreenProps } from '../../mobile/src/ui/desktop/stack';

function Chat({ route }: ScreenProps<{ account: string; chat: number }>) {
  return <h1>{`Telegram chat ${route.params.account} ${route.params.chat}`}</h1>;
}
const Page = () => null;

export const telegramScreens: readonly ScreenDef[] = [
  { name: 'TgChat', component: Chat, headerShown: false },
  ...['TgStories', 'TgStoryPost', 'TgSearch', 'TgSignIn', 'TgAccounts', 'TgIntro'].map((name) => ({ name, component: Page })),
];
