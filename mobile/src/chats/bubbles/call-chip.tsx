/*
 * Draws a run of call messages as one centred chip with a line for each row. `callRows` turns the
 * messages into rows from the point of view of `me`, and each row then gets its wording from
 * `callRowText`. That wording serves both the visible lines and the accessible name of the chip.
 */
import type { IconName } from '../../ui/icon';
import { Icon } from '../../ui/icon';
import { Text, View } from '../../ui/kit';
import { useTheme } from '../../ui/theme';
import { RADIUS, TYPE } from '../../ui/tokens';
import { callRows, callRowText, type CallRow, type CallSort } from '../list/call-rows';
import type { MessageRow } from '../messages/records';

/**
 * The record type makes the compiler demand an icon for every `CallSort`, so a new sort can't be
 * left out. Sorts may share an icon; the row's text then tells them apart.
 */
const ICONS: Readonly<Record<CallSort, IconName>> = {
  incoming: 'phone-incoming',
  outgoing: 'phone-outgoing',
  cancelled: 'phone-outgoing',
  unanswered: 'phone-outgoing',
  missed: 'phone-missed',
  declined: 'phone-hang',
  failed: 'phone-hang',
};

/**
 * Video takes precedence over the sort: a missed video call gets `video`, not `phone-missed`.
 */
export const callIcon = ({ sort, video }: Pick<CallRow, 'sort' | 'video'>): IconName => (video ? 'video' : ICONS[sort]);

export interface CallChipProps {
  /** Consecutive calls of one day, without a message between them. */
  calls: readonly MessageRow[];
  me: number;
}

export function CallChip({ calls, me }: CallChipProps) {
  const { dateChip, line, muted, danger } = useTheme();
  // The text is stored on the row because it is used twice below: joined with "; " for screen
  // readers, and in the lines, which are hidden from them.
  const rows = callRows(calls, me).map((row) => ({ ...row, text: callRowText(row) }));
  return (
    <View style={{ alignItems: 'center', padding: '8px 0' }}>
      <View
        role="note"
        aria-label={rows.map(({ text }) => text).join('; ')}
        style={{
          maxWidth: '80%',
          gap: 4,
          padding: '6px 12px',
          border: `1px solid ${line}`,
          borderRadius: RADIUS.bubble,
          backgroundColor: dateChip,
        }}
      >
        {rows.map((row) => (
          <View
            key={row.key}
            aria-hidden
            style={{ flexDirection: 'row', alignItems: 'center', gap: 6, color: row.danger ? danger : muted }}
          >
            <Icon name={callIcon(row)} size={13} strokeWidth={2} color={row.danger ? danger : muted} />
            <Text lines={1} style={{ fontSize: TYPE.small, fontWeight: 600 }}>
              {row.text}
            </Text>
          </View>
        ))}
      </View>
    </View>
  );
}
