import type { ScreenDef, ScreenProps } from '../../mobile/src/ui/desktop/stack';

function Thread({ route }: ScreenProps<{ thread: string }>) {
  return <h1>{`Instagram thread ${route.params.thread}`}</h1>;
}
const Page = () => null;

export const instagramScreens: readonly ScreenDef[] = [
  { name: 'IgThread', component: Thread, headerShown: false },
  ...['IgAccounts', 'IgAccountSettings', 'IgComments', 'IgPublish', 'IgConnectBusiness'].map((name) => ({ name, component: Page })),
];
