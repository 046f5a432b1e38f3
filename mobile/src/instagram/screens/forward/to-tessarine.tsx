import { useState } from 'react';
import { ForwardParts, IntoTeamChat } from '../../../chats';
import { t } from '../../../i18n';
import type { IgSession } from '../../../ig-core';
import type { ScreenProps } from '../../../ui/stack';
import { useIgSession } from '../../hooks';
import type { ForwardParams } from '../thread/message-menu';
import { fetched, itemsOf } from './from-instagram';

/** Chooses the team chat that gets copies of Instagram messages. */
export function IgForwardToTessarineScreen(props: ScreenProps<ForwardParams>) {
  const session = useIgSession(props.route.params.account);
  return session ? <Forward {...props} session={session} /> : null;
}

function Forward({ session, route, navigation }: ScreenProps<ForwardParams> & { session: IgSession }) {
  const { thread, messages } = route.params;
  const [parts] = useState(() => new ForwardParts(async () => itemsOf(session, thread, messages), fetched));
  return <IntoTeamChat title={t('ig_fwd_to_tessarine')} sending={t('ig_fwd_sending')} parts={parts} navigation={navigation} />;
}
