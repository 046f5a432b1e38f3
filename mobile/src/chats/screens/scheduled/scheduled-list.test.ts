import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Organisation, type Person, startOrganisation } from '../../../../../tests/people';
import type { Conversation } from '../../conversation/conversation';
import { TopicStore } from '../../topics/topics';
import { type ScheduledItem, scheduledLabel, ScheduledList } from './scheduled-list';

let org: Organisation<'anna' | 'boris' | 'vera'>;
beforeAll(async () => {
  org = await startOrganisation('anna', 'boris', 'vera');
});
afterAll(() => org.close());

const HOUR = 3600;
const inSeconds = (seconds: number) => Math.floor(Date.now() / 1000) + seconds;
const labels = (list: ScheduledList) => list.items.get().map(scheduledLabel);
const labelled = (list: ScheduledList, text: string) => list.items.get().find((item) => scheduledLabel(item) === text)!;
/** What somebody else finds in the chat. */
async function written(person: Person, id: string): Promise<unknown[]> {
  const other = person.conversation(id);
  await other.open();
  other.close();
  return other.feed.get().messages.flatMap(({ payload }) => (payload?.t === 'text' ? payload.text : (payload?.t ?? [])));
}
const refuse = (times: number) => org.site.control.rule({ method: 'POST', path: '/messages$', status: 503, times });

async function group(...members: Person[]): Promise<[id: string, conversation: Conversation, list: ScheduledList]> {
  const id = await org.group(...members);
  const conversation = members[0]!.conversation(id);
  await conversation.open();
  return [id, conversation, new ScheduledList(conversation)];
}

it('sends a message at once, and loses none that cannot go', async () => {
  const { anna, boris } = org.people;
  const [id, conversation, list] = await group(anna, boris);
  const sendAt = inSeconds(HOUR);
  await conversation.sendText('First', { sendAt });
  await conversation.sendPayload({ t: 'poll', question: 'When?', options: ['Now', 'Later'], multiple: false }, { sendAt });
  await list.load();
  await list.sendNow(labelled(list, 'First'));
  expect([labels(list), await written(boris, id)]).toEqual([['Poll: When?'], ['First']]);

  // Refused now, it waits on the site again.
  refuse(1);
  await expect(list.sendNow(labelled(list, 'Poll: When?'))).rejects.toThrow();
  expect(list.items.get()).toMatchObject([{ row: { send_at: sendAt }, payload: { question: 'When?' } }]);
  expect(list.items.get()[0]!.failure).toBeUndefined();

  // Refused twice, only this computer has it: in every list of the chat, until it can go.
  refuse(2);
  await expect(list.sendNow(labelled(list, 'Poll: When?'))).rejects.toThrow();
  const again = new ScheduledList(conversation);
  await again.load();
  expect(again.items.get()).toMatchObject([{ payload: { question: 'When?' }, failure: { status: 503 } }]);
  await again.sendNow(labelled(again, 'Poll: When?'));
  expect([labels(again), await written(boris, id)]).toEqual([[], ['First', 'poll']]);
});

it.each([
  ['never reaches the site', false],
  ['is done, but its answer is lost', true],
])('keeps a message once when taking it off the site %s', async (_what, after) => {
  const { anna, boris } = org.people;
  const [id, conversation, list] = await group(anna, boris);
  await conversation.sendText('Only once', { sendAt: inSeconds(HOUR) });
  await list.load();
  org.site.control.rule({ path: '/scheduled', cut: true, after, times: 0 });
  await expect(list.sendNow(labelled(list, 'Only once'))).rejects.toThrow();
  org.site.control.clearRules();
  await list.load();
  expect(labels(list)).toEqual(['Only once']);
  await list.sendNow(labelled(list, 'Only once'));
  expect([labels(list), await written(boris, id)]).toEqual([[], ['Only once']]);
});

it('shows what belongs to the place, and why something was not sent', async () => {
  const { anna, boris } = org.people;
  const [id, general, list] = await group(boris, anna);
  await boris.api.post(`/api/conversations/${id}/forum`, { on: true });
  const store = new TopicStore(boris.api, boris.chats, id);
  const [news, plans] = [await store.create('News', '📢'), await store.create('Plans', '📌')];
  // Anna, a plain member, can't write in a closed topic.
  const [hers, inPlans] = [anna.conversation(id, news), anna.conversation(id, plans)];
  await Promise.all([hers.open(), inPlans.open(), general.refreshInfo()]);
  await general.sendText('To all', { sendAt: inSeconds(HOUR) });
  await hers.sendText('To News', { sendAt: inSeconds(HOUR) });
  await inPlans.sendText('To Plans', { sendAt: inSeconds(HOUR) });
  await store.setClosed(news, true);
  org.site.control.moveClock(HOUR + 1);
  const lists = [list, new ScheduledList(hers), new ScheduledList(inPlans)];
  await expect.poll(() => Promise.all(lists.map((each) => each.load())).then(() => lists.map(labels))).toEqual([[], ['To News'], []]);
  expect(lists[1]!.items.get()[0]).toMatchObject({ row: { failed: true }, topicGone: true });
  org.site.control.moveClock(-HOUR - 1);
});

it('changes words and time, under the key that the chat has now', async () => {
  const { anna, boris, vera } = org.people;
  const [id, conversation, list] = await group(anna, boris, vera);
  await conversation.sendText('See https://a.example', {
    sendAt: inSeconds(HOUR),
    preview: { url: 'https://a.example', title: 'A' },
  });
  await list.load();
  const first = (): ScheduledItem => list.items.get()[0]!;
  await org.remove(id, vera, anna, boris);
  const soon = new Date(Date.now() + 59_000);
  await expect(list.edit(first(), 'Too soon', soon)).rejects.toMatchObject({ code: 'schedule_range' });
  await list.edit(first(), '   ', soon);
  // At noon: a date field can't tell apart the two hours that share a name when the clocks go back.
  const time = new Date(new Date(inSeconds(48 * HOUR) * 1000).setHours(12, 0, 0, 0));
  await list.edit(first(), ' See https://b.example ', time);
  expect(first().payload).toEqual({ t: 'text', text: 'See https://b.example' });
  expect(first().row).toMatchObject({ epoch: 2, send_at: time.getTime() / 1000 });

  await list.remove(first());
  expect([labels(list), org.site.state.conversations.get(id)!.scheduled]).toEqual([[], []]);
});
