import { t } from '../../i18n';
import type { td } from '../../tg-core';
import { Icon } from '../../ui/icon';
import { View } from '../../ui/kit';
import { useTheme } from '../../ui/theme';
import { useSecondsTo } from '../../ui/use-now';

const UNITS = [
  [86_400, 'd'],
  [3600, 'h'],
  [60, 'm'],
] as const;

/** Formats a duration in its largest unit, such as "3d", "59m" or "7s". */
export function timeLeft(seconds: number): string {
  const [length, sign] = UNITS.find(([size]) => seconds >= size) ?? [1, 's'];
  return `${Math.floor(seconds / length)}${sign}`;
}

/** When each message will be deleted. TDLib only sends how much time was left at its update, and a row may be rendered much later. */
const deadlines = new Map<string, { total: number; at: number }>();

export function deadlineOf({ chat_id, id, self_destruct_in, auto_delete_in }: td.message, now = Date.now()): number | null {
  const total = self_destruct_in > 0 ? self_destruct_in : auto_delete_in;
  if (!(total > 0)) return null;
  const key = `${chat_id}:${id}`;
  const known = deadlines.get(key);
  if (known?.total === total) return known.at;
  const at = now + 1000 * total;
  deadlines.set(key, { total, at });
  return at;
}

/** The countdown of a message that deletes itself. */
export function SelfDestruct({ message }: { message: td.message }) {
  const deadline = deadlineOf(message);
  return deadline !== null && <Countdown key={deadline} deadline={deadline} />;
}

function Countdown({ deadline }: { deadline: number }) {
  const { muted } = useTheme();
  const left = useSecondsTo(deadline);
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', gap: 4, fontSize: 10, color: muted }}>
      <Icon name="timer" size={12} color={muted} />
      {t('tg_secret_self_destruct', { time: timeLeft(left) })}
    </View>
  );
}
