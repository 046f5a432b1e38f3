import { clockTime, minutes } from '../../core/labels';
import { countForm, t } from '../../i18n';
import type { MessageRow } from '../messages/records';

export type CallSort = 'incoming' | 'outgoing' | 'missed' | 'cancelled' | 'unanswered' | 'declined' | 'failed';

/** One line in the chat's list of calls of a day. */
export interface CallRow {
  key: string;
  sort: CallSort;
  video: boolean;
  /** The number of calls that this line combines. */
  count: number;
  from: number;
  to: number;
  /** Talk time in seconds; null if the call wasn't answered. */
  seconds: number | null;
  danger: boolean;
  ids: readonly string[];
}

type Call = Pick<MessageRow, 'id' | 'sender_id' | 'system' | 'created_at'>;

export function callSort({ system, sender_id }: Pick<Call, 'system' | 'sender_id'>, me: number): CallSort {
  const own = sender_id === me;
  switch (system?.outcome) {
    case 'answered':
      return own ? 'outgoing' : 'incoming';
    case 'declined':
      return 'declined';
    case 'failed':
      return 'failed';
    case 'cancelled':
      return own ? 'cancelled' : 'missed';
    default:
      return own ? 'unanswered' : 'missed';
  }
}

const isVideo = ({ system }: Pick<Call, 'system'>) => system?.video === true;
const talkTime = ({ system }: Pick<Call, 'system'>) => Math.max(0, Math.round(system?.seconds ?? 0));

/** Returns the lines for the calls of one day. Consecutive missed calls share one line. */
export function callRows(calls: readonly Call[], me: number): CallRow[] {
  const rows: CallRow[] = [];
  for (const call of calls) {
    const { id, created_at: at } = call;
    const sort = callSort(call, me);
    const video = isVideo(call);
    const last = rows.at(-1);
    if (last && sort === 'missed' && last.sort === 'missed' && last.video === video) {
      rows[rows.length - 1] = { ...last, count: last.count + 1, to: at, ids: [...last.ids, id] };
      continue;
    }
    const seconds = sort === 'incoming' || sort === 'outgoing' ? talkTime(call) : null;
    rows.push({ key: id, sort, video, count: 1, from: at, to: at, seconds, danger: sort === 'missed', ids: [id] });
  }
  return rows;
}

const rowLabel = ({ sort, video, count }: CallRow) => {
  if (count === 1) return t(video ? `call_row_${sort}_video` : `call_row_${sort}`);
  const form = countForm(count);
  return t(video ? `call_rows_missed_video_${form}` : `call_rows_missed_${form}`, { count });
};

export function callRowText(row: CallRow): string {
  const [from, to] = [clockTime(row.from), clockTime(row.to)];
  const talked = row.seconds === null ? [] : [minutes(row.seconds)];
  return [rowLabel(row), ...talked, from === to ? from : `${from}–${to}`].join(' · ');
}

/** Describes a call in one line. */
export function callLine(call: Pick<Call, 'system'>): string {
  switch (call.system?.outcome) {
    case 'answered':
      return t(isVideo(call) ? 'call_line_video' : 'call_line', { duration: minutes(talkTime(call)) });
    case 'declined':
      return t('call_line_declined');
    default:
      return t('call_line_missed');
  }
}
