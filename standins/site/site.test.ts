import { afterEach, beforeEach, expect, test } from 'vitest';
import { SiteClient } from './client';
import { bytes, ids, keyRecord, PASSWORD, sealedText, type SmallSite, startSmallSite } from './fixture';

let site: SmallSite;
beforeEach(async () => {
  site = await startSmallSite();
});
afterEach(() => site.close());

const group = (path = '') => `/api/conversations/${ids.group}${path}`;
const visitor = () => new SiteClient(site.port, site.publicOrigin);
const say = async (who: SiteClient, more: object = {}): Promise<string> =>
  (await who.post(group('/messages'), { ...sealedText(), ...more })).body.id;

test('the first sign-in sets up the second factor, and each code works only once', async () => {
  site.control.addUser({ login: 'new', name: 'Newcomer', password: PASSWORD });
  const client = visitor();
  await client.get('/api/csrf');
  expect((await client.post('/api/auth/login', { login: 'NEW', password: PASSWORD })).body.next).toBe('two_factor_setup');
  const [one, again] = [await client.get('/api/auth/2fa/setup'), await client.get('/api/auth/2fa/setup')];
  expect(one.body).toEqual(again.body);
  const code = site.control.code('new');
  const before = client.cookie;
  const { body } = await client.post('/api/auth/2fa/confirm', { code });
  expect(body).toMatchObject({ user: { login: 'new' }, device_mark: expect.any(String) });
  expect(body.recovery_codes).toHaveLength(10);
  expect((await client.send('GET', '/api/me', undefined, { cookie: before })).status).toBe(401);

  const attempts: [object, string][] = [
    [{ code }, 'invalid_code'],
    [{ recovery_code: `${body.recovery_codes[0].slice(0, 5)} ${body.recovery_codes[0].slice(5)}` }, 'in'],
    [{ recovery_code: body.recovery_codes[0] }, 'invalid_code'],
  ];
  for (const [answer, outcome] of attempts) {
    const next = visitor();
    await next.get('/api/csrf');
    expect((await next.post('/api/auth/login', { login: 'new', password: PASSWORD })).body.next).toBe('two_factor');
    const result = await next.post('/api/auth/2fa', answer);
    expect(result.body.error ?? 'in').toBe(outcome);
  }
});

test('an expired password blocks everything but changing it, and the change ends only other sessions', async () => {
  const other = visitor();
  await other.signIn('anna', PASSWORD, () => site.control.code('anna'));
  const socket = await other.socket();
  await other.join(socket, 'private-user.1');
  site.control.changeUser('anna', { password_expired: true });
  const paths = ['/api/auth/state', '/api/me', '/api/keys/me', '/api/conversations'];
  const answers = await Promise.all(paths.map((path) => site.anna.get(path)));
  expect(answers.map(({ status, body }) => body.error ?? body.state ?? status)).toEqual(['password_expired', 200, 200, 'password_expired']);

  const { public_key: _, ...key } = { ...keyRecord, key_salt: Buffer.alloc(16, 9).toString('base64') };
  const change = { current_password: PASSWORD, password: 'quite another password', key };
  expect((await site.anna.post('/api/auth/password', change)).status).toBe(200);
  expect((await site.anna.get('/api/keys/me')).body.key).toEqual({ ...keyRecord, ...key });
  expect((await other.get('/api/me')).status).toBe(401);
  expect(await socket.closed).toBe(4200);
});

test('message pages run from new to old, and unread counts follow the read marks', async () => {
  const { anna, boris } = site;
  site.control.change({ page_size: 2 });
  const sent = [
    await say(anna),
    await say(anna, { silent: true }),
    await say(anna, { mentions: [2, 3] }),
    await say(anna),
    await say(boris),
  ];
  const page = async (query: string) => {
    const { body } = await boris.get(group(`/messages${query}`));
    return [body.messages.map(({ id }: { id: string }) => sent.indexOf(id)), body.more];
  };
  const pages = ['', `?before=${sent[3]}`, `?before=${sent[1]}`, `?after=${sent[0]}`, `?after=${sent[4]}`, `?topic=${ids.open}`];
  expect(await Promise.all(pages.map(page))).toEqual([
    [[4, 3], true],
    [[2, 1], true],
    [[0], false],
    [[2, 1], true],
    [[], true],
    [[], false],
  ]);

  await say(anna, { topic_id: ids.open });
  await say(anna, { thread_root_id: sent[0] });
  const counts = async () => {
    const [list, topics] = [await boris.get('/api/conversations'), await boris.get(group('/topics'))];
    const row = list.body.conversations.find(({ id }: { id: string }) => id === ids.group);
    const { general, topics: rows } = topics.body;
    return [row.unread, row.unread_quiet, general.unread, general.mentions, rows[0].unread];
  };
  expect(await counts()).toEqual([5, 1, 4, 1, 1]);
  await boris.post(group('/read'), { message_id: sent[2] });
  await boris.post(group('/read'), { message_id: sent[0] });
  expect(await counts()).toEqual([2, 0, 1, 0, 1]);
  expect((await anna.get(group(`/messages?after=${sent[4]}`))).body.read_by).toEqual({ 1: null, 2: sent[2] });
});

test('a thread reply that is also sent to the chat is stored twice and counted once', async () => {
  const { anna, boris } = site;
  const root = await say(anna);
  const socket = await anna.socket();
  await anna.join(socket, 'private-user.1');
  const reply = await say(boris, { thread_root_id: root, also_to_chat: true });
  const events = [await socket.next('chat'), await socket.next('chat'), await socket.next('chat')];
  const { body: chat } = await anna.get(group('/messages'));
  const [copy] = chat.messages;
  expect(events.map(({ data }) => [data.what, data.message_id, data.actor_id])).toEqual([
    ['message', reply, 2],
    ['message', copy.id, 2],
    ['edit', root, 2],
  ]);
  expect(chat.messages.map(({ id }: { id: string }) => id)).toEqual([copy.id, root]);
  const { body: thread } = await anna.get(group(`/messages?thread=${root}`));
  expect([thread.root.thread.count, thread.messages.map(({ id }: { id: string }) => id)]).toEqual([1, [reply]]);
  await boris.post(group(`/messages/${reply}/delete`));
  expect((await anna.get(group('/messages'))).body.messages[1]).toMatchObject({ id: root, thread: null });
  socket.close();
});

test('events are sent once their change can be read, and typing events name the authorized member', async () => {
  const { anna, boris } = site;
  const [hers, his] = [await anna.socket(), await boris.socket()];
  await boris.join(his, 'private-user.2');
  const sending = say(anna);
  const { data } = await his.next('chat');
  expect((await boris.get(group('/messages'))).body.messages[0].id).toBe(data.message_id);
  await sending;

  const room = `presence-conversation.${ids.group}`;
  await anna.join(hers, room);
  expect((await boris.join(his, room)).data.presence).toEqual({
    count: 2,
    ids: ['1', '2'],
    hash: { 1: { name: 'Anna' }, 2: { name: 'Boris' } },
  });
  expect((await hers.next('pusher_internal:member_added')).data.user_id).toBe('2');
  his.say('client-typing', { id: 1 }, room);
  expect(await hers.next('client-typing')).toMatchObject({ user_id: '2', data: { id: 1 } });

  // A removed member gets no more events, and messages encrypted with the old key are refused.
  const keys = [{ user_id: 1, epoch: 2, sealed_key: bytes(80) }];
  const { body: signed } = await boris.post('/broadcasting/auth', { socket_id: his.id, channel_name: room });
  await boris.post('/api/folders', { name: 'Work', conversation_ids: [ids.group, ids.direct] });
  expect((await anna.post(group('/members'), { add: [], remove: [2], epoch: 2, keys })).status).toBe(204);
  expect((await hers.next('pusher_internal:member_removed')).data.user_id).toBe('2');
  expect((await anna.post(group('/messages'), sealedText())).body.error).toBe('stale_key');
  expect((await boris.get(group())).status).toBe(404);
  expect((await boris.get('/api/folders')).body.folders[0].conversation_ids).toEqual([ids.direct]);
  his.say('pusher:subscribe', { channel: room, ...signed });
  expect((await his.next('pusher:error')).data.code).toBe(4009);
  hers.close();
  his.close();
});

test('the clock sends scheduled messages, removes expired ones and ends idle sessions', async () => {
  const { anna, boris } = site;
  const now = Math.floor(Date.now() / 1000);
  const times = async () =>
    (await anna.get(group('/messages'))).body.messages.map(({ created_at }: { created_at: number }) => created_at - now >= 600);
  await anna.post(group('/messages'), { ...sealedText(), send_at: now + 600 });
  await boris.post(group('/messages'), { ...sealedText(), send_at: now + 900, topic_id: ids.open });
  expect(await times()).toEqual([]);
  site.control.moveClock(601);
  expect(await times()).toEqual([true]);
  await anna.post(group(`/topics/${ids.open}/close`));
  site.control.moveClock(300);
  expect((await boris.get(group('/scheduled'))).body.scheduled).toMatchObject([{ failed: true, topic_id: ids.open }]);
  expect((await boris.get('/api/notifications')).body).toMatchObject({ unread: 1, data: [{ type: 'chat.scheduled_topic' }] });

  await anna.post(`/api/conversations/${ids.direct}/timer`, { seconds: 3600 });
  await anna.post(`/api/conversations/${ids.direct}/messages`, sealedText());
  const rows = async () => (await anna.get(`/api/conversations/${ids.direct}/messages`)).body.messages.length;
  expect(await rows()).toBe(2);
  site.control.moveClock(3601);
  expect(await rows()).toBe(0);

  // Requests that the app makes in the background don't keep a session alive. Only the user's own requests do.
  site.control.moveClock(8 * 3600);
  expect((await anna.send('GET', '/api/me', undefined, { 'x-poll': '1' })).status).toBe(200);
  await boris.get('/api/me');
  site.control.moveClock(8 * 3600);
  expect([(await anna.get('/api/me')).status, (await boris.get('/api/me')).status]).toEqual([401, 200]);
});

test('scheduled messages that are due together are sent in the order of their times', async () => {
  const now = Math.floor(Date.now() / 1000);
  await say(site.anna, { send_at: now + 900 });
  await say(site.boris, { send_at: now + 600 });
  site.control.moveClock(1000);
  expect((await site.anna.get(group('/messages'))).body.messages).toMatchObject([{ sender_id: 1 }, { sender_id: 2 }]);
});

test('files are returned unchanged until their message is deleted, and a copy in another chat stays', async () => {
  const { anna, boris } = site;
  const stream = Buffer.concat([Buffer.from('TNF1'), Buffer.alloc(65_577, 3)]);
  const head = Buffer.from(JSON.stringify({ kind: 'image', ...sealedText(), topic_id: ids.open }));
  const length = Buffer.alloc(4);
  length.writeUInt32BE(head.length);
  const type = { 'content-type': 'application/vnd.tessa.file-secret' };
  const { body } = await anna.send('POST', group('/files'), Buffer.concat([length, head, stream]), type);
  const source = { from_conversation_id: ids.group, from_message_id: body.id };
  const direct = `/api/conversations/${ids.direct}/files`;
  const copy = await anna.post(`${direct}/copy`, { ...source, kind: 'image', ...sealedText() });
  await anna.post(group(`/messages/${body.id}/delete`));
  expect((await boris.get(group(`/files/${body.id}`))).body).toEqual({ error: 'not_found' });
  expect(Buffer.from((await boris.get(`${direct}/${copy.body.id}`)).body).equals(stream)).toBe(true);
});

test('the test switches lose, delay and replace responses', async () => {
  const { anna, control } = site;
  const status = async () => (await anna.post(group('/messages'), sealedText())).status;
  control.rule({ path: '/messages$', method: 'POST', status: 500, skip: 1, times: 2 });
  expect([await status(), await status(), await status(), await status()]).toEqual([200, 500, 500, 200]);
  control.rule({ path: '/messages$', cut: true, after: true });
  await expect(status()).rejects.toThrow('fetch failed');
  expect((await anna.get(group('/messages'))).body.messages).toHaveLength(3);

  control.rule({ path: '/api/me', hold: 'me' });
  const order: string[] = [];
  const held = anna.get('/api/me').then(() => order.push('held'));
  await control.held('me');
  await anna.get('/api/me').then(() => order.push('later'));
  control.release('me');
  await held;
  expect(order).toEqual(['later', 'held']);

  // The log doesn't keep uploads, so they don't push out other entries.
  await anna.send('POST', '/api/nothing', Buffer.alloc(33 * 1024 * 1024));
  expect(control.log()[0]?.n).toBe(1);

  control.realtime({ announce: false });
  expect((await anna.get('/api/csrf')).body.realtime).toBeNull();
  expect(control.log().at(-1)).toMatchObject({ user: 1, method: 'GET', path: '/api/csrf', status: 200 });
});
