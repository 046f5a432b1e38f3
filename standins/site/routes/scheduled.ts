/*
 * Lists, edits and deletes the messages that wait in a chat for their sending time, and registers
 * the regular job that sends the due ones. The routes see only entries of chat.scheduled that the
 * asking user wrote, so another member's entry counts as not found. Edits and deletions are
 * announced with the user's own id as the last argument.
 */
import { chatOf, type ChatAccess } from '../chats';
import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { checkSendTime, sendAllDue } from '../scheduling';
import { sealed, integer } from '../validation';
import type { ScheduledMessage } from '../state';
import type { ScheduledRow } from '../wire';

export const scheduled: AddRoutes = (site, { get, post }) => {
  const own = ({ chat, user }: ChatAccess) => chat.scheduled.filter(({ sender_id }) => sender_id === user.id);
  // Returns the stored object itself and not a copy. The edit route changes it in place, and the
  // delete route finds it by identity.
  const waitingOf = (access: ChatAccess, id: string): ScheduledMessage => {
    const found = own(access).find((waiting) => waiting.id === id);
    if (!found) throw new Refusal('not_found');
    return found;
  };

  get('/api/conversations/:id/scheduled', (call) => {
    const rows = own(chatOf(site, call)).map((waiting): ScheduledRow => ({
      id: waiting.id,
      send_at: waiting.send_at,
      failed: waiting.failed,
      silent: waiting.silent,
      topic_id: waiting.topic_id,
      thread_root_id: waiting.thread_root_id,
      reply_to: waiting.reply_to,
      epoch: waiting.epoch,
      ciphertext: waiting.ciphertext,
      nonce: waiting.nonce,
    }));
    // The earliest message comes first. The sort works on the new rows, so the order of
    // chat.scheduled stays as it was.
    return { scheduled: rows.sort((a, b) => a.send_at - b.send_at) };
  });

  post('/api/conversations/:id/scheduled/:sid/delete', (call) => {
    const access = chatOf(site, call);
    const waiting = waitingOf(access, call.params.sid);
    const { chat, user } = access;
    call.read({});
    chat.scheduled = chat.scheduled.filter((other) => other !== waiting);
    site.announce(chat, 'scheduled', null, user.id, [user.id]);
  });

  post('/api/conversations/:id/scheduled/:sid/edit', (call) => {
    const access = chatOf(site, call);
    const waiting = waitingOf(access, call.params.sid);
    const { chat, user } = access;
    const body = call.read({ ...sealed, send_at: integer(0) });
    // This check and the next come before the assignment, so a refused edit leaves the waiting
    // message unchanged.
    checkSendTime(site, body.send_at);
    // The new contents must belong to the chat's current epoch. If the epoch has moved on since
    // the client encrypted them, the edit is refused as stale.
    if (body.epoch !== chat.epoch) throw new Refusal('stale_key');
    // An edited message gets a fresh start: one that was marked as failed is no longer listed as
    // such.
    Object.assign(waiting, body, { failed: false });
    site.announce(chat, 'scheduled', null, user.id, [user.id]);
  });

  site.regularly(() => sendAllDue(site));
};
