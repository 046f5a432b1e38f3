import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bytes, ids, type SmallSite, startSmallSite } from '../../../../standins/site/fixture';
import { apiOf } from '../../../../tests/site-api';
import { GroupCallController, type GroupCallControllerOptions } from './controller';
import { type GroupCallRoom, userOf } from './room';
import { HAND_LOWER_AFTER_MS, SpeakingTimer } from './speaking-timer';

let site: SmallSite;
beforeEach(async () => {
  site = await startSmallSite();
});
afterEach(() => site.close());

/** Anna's device, with a room that only logs what it is told to do. */
function device(given: Partial<GroupCallControllerOptions> = {}) {
  const log: string[] = [];
  let keys: Uint8Array[] = [];
  let listener!: Parameters<GroupCallRoom['on']>[0];
  let devices: Partial<GroupCallRoom> = {};
  const controller = new GroupCallController({
    api: apiOf(site.anna),
    chatKey: async () => new Uint8Array(32).fill(9),
    me: () => 1,
    title: () => 'Everybody',
    async room(key) {
      keys = [key, key.slice()];
      return {
        connect: async () => void log.push('connect'),
        disconnect: async () => void log.push('disconnect'),
        setMicrophone: async (on, noise) => devices.setMicrophone?.(on, noise) ?? void log.push(`microphone ${on} ${noise}`),
        setCamera: (on) => devices.setCamera?.(on) ?? Promise.reject(new Error('no camera')),
        participants: () => [],
        localSpeaking: () => false,
        on: (given) => (listener = given),
      };
    },
    system: {
      started: async () => {},
      connected() {},
      ended: () => void log.push('ended'),
      muted() {},
      toForeground() {},
      on: () => () => {},
    },
    audio: { start() {}, speaker() {}, stop() {} },
    directBusy: () => false,
    ...given,
  });
  return {
    controller,
    log,
    keys: () => keys,
    devices: (given: Partial<GroupCallRoom>) => void (devices = given),
    drop: (duplicate: boolean) => listener.disconnected(duplicate),
    changes: () => listener.changed(),
    state: () => controller.state.get(),
  };
}
const members = () => [...site.state.group_calls.values()].flatMap((call) => [...call.members.keys()]);
const joins = () => site.control.log().filter(({ method, path }) => method === 'POST' && path.endsWith('/group-call')).length;

test('a group call is joined only once, and can be joined again after leaving', async () => {
  const anna = device();
  const joining = anna.controller.join(ids.group, true);
  await anna.controller.join(ids.group, false);
  expect(anna.state()).toMatchObject({ phase: 'joining', title: 'Everybody' });
  await expect(anna.controller.join(ids.direct, false)).rejects.toMatchObject({ code: 'already_in_call' });
  await joining;
  // The room has copied the key, and the original is wiped.
  const [key, copied] = anna.keys();
  expect([key!.every((byte) => byte === 0), copied!.some((byte) => byte !== 0)]).toEqual([true, true]);
  expect([joins(), members(), anna.state()]).toEqual([
    1,
    [1],
    expect.objectContaining({ phase: 'in_call', mic: true, camera: false, error: 'no_camera' }),
  ]);
  await anna.controller.setNoise(false);
  await anna.controller.setHand(true);
  expect(anna.controller.myHand()).toBe(true);
  await anna.controller.leave();
  expect([members(), anna.state()]).toEqual([[], expect.objectContaining({ phase: 'idle', call: null, noise: false })]);
  await anna.controller.join(ids.group, false);
  expect(anna.log).toEqual([
    'connect',
    'microphone true true',
    'microphone true false',
    'ended',
    'disconnect',
    'connect',
    'microphone true false',
  ]);
});

test('however a call ends for the user, the site has the right members', async () => {
  const cases: [string, (anna: ReturnType<typeof device>) => unknown, number[]][] = [
    // She is still in the call on her other device.
    ['joined elsewhere', (anna) => anna.drop(true), [1]],
    ['thrown out by the media server', (anna) => anna.drop(false), []],
    ['the session ends', (anna) => anna.controller.reset(), []],
  ];
  for (const [name, end, left] of cases) {
    const anna = device();
    await anna.controller.join(ids.group, false);
    await end(anna);
    await vi.waitFor(() => expect([name, members(), anna.state().phase]).toEqual([name, left, 'idle']));
  }
  // The site has ended the call, and she finds out with the next event.
  const anna = device();
  await anna.controller.join(ids.group, false);
  site.control.moveClock(61);
  anna.controller.handleChatEvent({ what: 'call', conversation_id: ids.group, message_id: null, actor_id: null });
  await vi.waitFor(() => expect(anna.state().phase).toBe('idle'));
});

test('the call ends after a sleep of the computer, but not if a hidden window runs its timers once a minute', async () => {
  let now = 0;
  const anna = device({ now: () => now });
  await anna.controller.join(ids.group, false);
  anna.changes();
  now += 61_000;
  anna.changes();
  expect(anna.state().phase).toBe('in_call');
  now += 3_600_000;
  anna.changes();
  expect([anna.state().phase, anna.log.at(-1)]).toEqual(['idle', 'disconnect']);
  await vi.waitFor(() => expect(members()).toEqual([]));
});

test('a sign-out does not wait long for a site that does not answer', async () => {
  const anna = device();
  await anna.controller.join(ids.group, false);
  site.control.rule({ path: '/leave$', hold: 'leave' });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    let isOver = false;
    void anna.controller.reset().then(() => (isOver = true));
    await vi.advanceTimersByTimeAsync(3000);
    expect(isOver).toBe(true);
  } finally {
    vi.useRealTimers();
  }
  await site.control.held('leave');
  site.control.release('leave');
});

test('a user who is removed from the group leaves its call, even while joining', async () => {
  const boris = device({ api: apiOf(site.boris), me: () => 2 });
  const change = async (epoch: number, [add, remove]: number[][], holders: number[]) => {
    const keys = holders.map((user_id) => ({ user_id, epoch, sealed_key: bytes(80) }));
    expect((await site.anna.post(`/api/conversations/${ids.group}/members`, { add, remove, epoch, keys })).status).toBe(204);
    boris.controller.handleChatEvent({ what: 'members', conversation_id: ids.group, message_id: null, actor_id: 1 });
  };
  const isOut = () => vi.waitFor(() => expect([boris.state().phase, boris.log.at(-1)]).toEqual(['idle', 'disconnect']));
  await boris.controller.join(ids.group, false);
  await change(2, [[], [2]], [1]);
  await isOut();

  await change(2, [[2], []], [2]);
  boris.devices({ setMicrophone: () => change(3, [[], [2]], [1]) });
  await boris.controller.join(ids.group, false);
  await isOut();
});

test('a button shows the last press, however slow the device is', async () => {
  const steps: [boolean, (failed?: boolean) => void][] = [];
  const slow = (on: boolean) =>
    new Promise<void>((done, fail) => void steps.push([on, (failed = false) => (failed ? fail(new Error('no device')) : done())]));
  const anna = device();
  await anna.controller.join(ids.group, false);
  for (const [device, press] of [
    ['mic', (on: boolean) => anna.controller.setMicrophone(on)],
    ['camera', (on: boolean) => anna.controller.setCamera(on)],
  ] as const) {
    anna.devices({ setMicrophone: slow, setCamera: slow });
    const [opening, closing] = [press(true), press(false)];
    expect([device, anna.state()[device]]).toEqual([device, false]);
    steps[1]![1]();
    await closing;
    steps[0]![1]();
    await opening;
    expect([device, anna.state()[device]]).toEqual([device, false]);
    // Only the last press can fail.
    const again = [press(true), press(true)];
    steps[2]![1](true);
    await again[0];
    expect([device, anna.state()[device]]).toEqual([device, true]);
    steps[3]![1](true);
    await again[1]!.catch(() => {});
    expect([device, anna.state()[device]]).toEqual([device, false]);
    steps.length = 0;
  }
  expect(anna.state().error).toBe('no_camera');
});

test('a failed or cancelled join leaves no member at the site', async () => {
  await expect(device({ chatKey: async () => null }).controller.join(ids.group, false)).rejects.toMatchObject({ code: 'waiting_keys' });
  await expect(device({ room: () => Promise.reject(new Error('no worker')) }).controller.join(ids.group, false)).rejects.toThrow(
    'no worker',
  );
  await expect(device({ directBusy: () => true }).controller.join(ids.group, false)).rejects.toMatchObject({ code: 'already_in_call' });
  expect(members()).toEqual([]);
  const anna = device();
  site.control.rule({ path: '/group-call$', method: 'POST', hold: 'join' });
  const joining = anna.controller.join(ids.group, false);
  await site.control.held('join');
  await anna.controller.leave();
  const again = anna.controller.join(ids.group, false);
  site.control.release('join');
  await expect(joining).rejects.toMatchObject({ code: 'call_gone' });
  await again;
  expect([members(), anna.state().phase, joins()]).toEqual([[1], 'in_call', 4]);
});

test('a user who leaves and rejoins at once stays in the call, even if the leave request is slow', async () => {
  const api = apiOf(site.anna);
  const asked: string[] = [];
  const post: typeof api.post = async (path, body) => {
    if (path.endsWith('/leave')) await new Promise(setImmediate);
    asked.push(path.slice(path.lastIndexOf('/') + 1));
    return api.post(path, body);
  };
  const anna = device({ api: { ...api, post } });
  await anna.controller.join(ids.group, false);
  void anna.controller.leave();
  await anna.controller.join(ids.group, false);
  expect([asked.filter((act) => act !== 'stay'), members()]).toEqual([['group-call', 'leave', 'group-call'], [1]]);
});

test('a raised hand is lowered after speech without a pause', () => {
  const timer = new SpeakingTimer();
  const samples: [number, boolean, boolean][] = [
    [0, true, false],
    [HAND_LOWER_AFTER_MS - 250, true, false],
    [HAND_LOWER_AFTER_MS, false, false],
    [HAND_LOWER_AFTER_MS + 250, true, false],
    [2 * HAND_LOWER_AFTER_MS, true, false],
    [2 * HAND_LOWER_AFTER_MS + 250, true, true],
  ];
  for (const [at, speaking, lowers] of samples) expect([at, timer.update(speaking, at)]).toEqual([at, lowers]);
  expect(['u42', 'u4x', 'x42', 'u'].map(userOf)).toEqual([42, 0, 0, 0]);
});
