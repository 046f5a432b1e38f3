import { useEffect, useMemo, useRef, useState } from 'react';
import { ChatRowView } from '../../../chats';
import { services } from '../../../core/services';
import { Alert } from '../../../desktop/alert';
import { errorText, t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import type { IgSession } from '../../../ig-core';
import { View } from '../../../ui/kit';
import { nav } from '../../../ui/nav';
import { ErrorLine, Hint } from '../../../ui/screen-kit';
import type { Navigation, ScreenProps } from '../../../ui/stack';
import { useTheme } from '../../../ui/theme';
import { useStore } from '../../../ui/use-store';
import { useIgSession } from '../../hooks';
import type { ForwardParams } from '../thread/message-menu';
import { ForwardParts, ForwardRefused } from './forward-parts';
import { PickList } from './pick-list';

/** Chooses the team chat that gets copies of Instagram messages. */
export function IgForwardToTessarineScreen({ route, navigation }: ScreenProps<ForwardParams>) {
  const session = useIgSession(route.params.account);
  return session ? <Forward session={session} params={route.params} navigation={navigation} /> : null;
}

function Forward({ session, params, navigation }: { session: IgSession; params: ForwardParams; navigation: Navigation }) {
  useLocale();
  const { panel } = useTheme();
  const { rows, previews, avatars } = useStore(services().chats.list, (list) => list);
  const targets = useMemo(() => rows.filter(({ saved, archived, epoch }) => !saved && !archived && epoch > 0), [rows]);
  const [parts] = useState(() => new ForwardParts(session, params.thread, params.messages));
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const here = useRef(true);
  useEffect(() => {
    here.current = true;
    return () => {
      here.current = false;
      parts.leave();
    };
  }, [parts]);

  const forward = async (id: string) => {
    setBusy(true);
    setError(null);
    try {
      await parts.send(id);
      if (!here.current) return;
      navigation.goBack();
      nav.openChat({ kind: 'tsn', id });
    } catch (failure) {
      if (here.current) {
        setError(failure instanceof ForwardRefused ? failure.message : errorText(failure));
        setBusy(false);
      } else if (failure instanceof ForwardRefused) {
        // Of everything else the outbox tells.
        Alert.alert(t('ig_fwd_to_tessarine'), failure.message);
      }
    }
  };
  return (
    <View style={{ flex: 1, backgroundColor: panel }}>
      <View style={{ flex: 'none', gap: 8, padding: busy || error ? '12px 16px' : 0 }}>
        {busy && <Hint>{t('ig_fwd_sending')}</Hint>}
        <ErrorLine text={error} />
      </View>
      <PickList
        items={targets}
        keyOf={({ id }) => id}
        draw={(row) => <ChatRowView row={row} preview={previews[row.id] ?? ''} avatars={avatars} variant="desktop" />}
        disabled={busy}
        onPick={({ id }) => void forward(id)}
      />
    </View>
  );
}
