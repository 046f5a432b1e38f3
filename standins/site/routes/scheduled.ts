import { chatOf, type Standing } from '../chats';
import type { Group } from '../http';
import { Refusal } from '../refusals';
import { mustBeAhead, sendAllDue } from '../scheduling';
import { sealed, whole } from '../shape';
import type { ScheduledMessage } from '../state';
import type { ScheduledRow } from '../wire';

export const scheduled: Group = (site, { get, post }) => {
  const own = ({ chat, user }: Standing) => chat.scheduled.filter(({ sender_id }) => sender_id === user.id);
  const waitingOf = (standing: Standing, id: string): ScheduledMessage => {
    const found = own(standing).find((waiting) => waiting.id === id);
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
    return { scheduled: rows.sort((a, b) => a.send_at - b.send_at) };
  });

  post('/api/conversations/:id/scheduled/:sid/delete', (call) => {
    const standing = chatOf(site, call);
    const waiting = waitingOf(standing, call.params.sid);
    const { chat, user } = standing;
    call.read({});
    chat.scheduled = chat.scheduled.filter((other) => other !== waiting);
    site.announce(chat, 'scheduled', null, user.id, [user.id]);
  });

  post('/api/conversations/:id/scheduled/:sid/edit', (call) => {
    const standing = chatOf(site, call);
    const waiting = waitingOf(standing, call.params.sid);
    const { chat, user } = standing;
    const body = call.read({ ...sealed, send_at: whole(0) });
    mustBeAhead(site, body.send_at);
    if (body.epoch !== chat.epoch) throw new Refusal('stale_key');
    Object.assign(waiting, body, { failed: false });
    site.announce(chat, 'scheduled', null, user.id, [user.id]);
  });

  site.regularly(() => sendAllDue(site));
};
