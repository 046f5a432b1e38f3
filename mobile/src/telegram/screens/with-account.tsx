import { type ComponentType, useEffect, useState } from 'react';
import type { RouteName, ScreenDef, ScreenProps } from '../../ui/stack';
import { useAccountViews } from '../hooks';

/** Closes the screen when its account is removed, for example after a sign-out on another device. */
export function withAccount<Name extends RouteName>(screen: ScreenDef<Name>): ScreenDef<Name> {
  const Component = screen.component as ComponentType<ScreenProps>;
  function AccountScreen(props: ScreenProps<{ account?: string }>) {
    const { route, navigation } = props;
    const isListed = useAccountViews().some(({ key }) => key === route.params.account);
    // A notification may open a chat before its account has been loaded.
    const [wasListed, setWasListed] = useState(isListed);
    if (isListed && !wasListed) setWasListed(true);
    const isGone = wasListed && !isListed;
    useEffect(() => {
      if (isGone) navigation.goBack();
    }, [isGone, navigation]);
    return <Component {...props} />;
  }
  return { ...screen, component: AccountScreen };
}
