import { useMemo } from 'react';
import { services } from '../../core/services';
import { useLocale } from '../../i18n/use-locale';
import { PickList } from '../../ui/pick-list';
import type { Navigation } from '../../ui/stack';
import { useStore } from '../../ui/use-store';
import { useStableOrder } from '../../ui/use-stable';
import { ChatRowView } from '../list/chat-row';
import type { ForwardParts } from './forward-parts';
import { useForwarding } from './use-forwarding';

export interface IntoTeamChatProps<Source> {
  title: string;
  /** Shown while messages are being sent. */
  sending: string;
  parts: ForwardParts<Source>;
  navigation: Navigation;
}

const keyOf = ({ id }: { id: string }) => id;

/** Lets the user choose the team chat that receives copies from another messenger. */
export function TeamChatPicker<Source>({ title, sending, parts, navigation }: IntoTeamChatProps<Source>) {
  useLocale();
  const { rows, previews, avatars } = useStore(services().chats.list);
  const targets = useMemo(() => rows.filter(({ saved, archived, epoch }) => !saved && !archived && epoch > 0), [rows]);
  const { busy, error, run } = useForwarding(title, navigation, parts.leave);
  return (
    <PickList
      hint={busy ? sending : null}
      error={error}
      items={useStableOrder(targets, keyOf)}
      keyOf={keyOf}
      draw={(row) => <ChatRowView row={row} preview={previews[row.id] ?? ''} avatars={avatars} />}
      disabled={busy}
      onPick={({ id }) => void run(async () => ((await parts.send(id)) ? { kind: 'tsn', id } : null))}
    />
  );
}
