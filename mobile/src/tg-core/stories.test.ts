/*
 * Tests the story rings, the choice of the first story to watch, and the posting and changing of
 * stories. A real `TdClient`, `TgAccount` and `StoryStore` run on a transmit function that only
 * records requests. The tests play TDLib's part: `tell` delivers updates and `answer` responds to
 * a recorded request, so a test decides which arrives first. The upload registry is shared by the
 * stores, so tests that post clear it at the end.
 */
import { expect, test } from 'vitest';
import { make } from '../../../standins/telegram/records';
import { TgAccount } from './account';
import { audienceOf, startStoryId, StoryStore, type StoryAudience } from './stories';
import type * as td from './td';
import { TdClient, type TdRecord, type TdUpdate } from './td-client';
import { forgetUploads, uploadingPaths } from './uploads';

/**
 * Serves as both user id and chat id, since the store recognises its own stories by comparing the
 * poster's chat id with the user's own id.
 */
const ME = 5;
const FRIEND = 7;
/**
 * The id that a story has in the answer to postStory. The outcome refers to it as well, which lets
 * the store find the file.
 */
const TEMPORARY = -1;

/** An account whose fake TDLib answers only when the test tells it to. */
function withStories() {
  const asked: Record<string, unknown>[] = [];
  const client = new TdClient(1, (_, json) => void asked.push(JSON.parse(json)));
  const account = new TgAccount('a', client, () => Promise.reject(new Error('unused')));
  const tell = (update: TdUpdate) => client.receive(update as unknown as TdRecord);
  const discarded: string[] = [];
  const failures: string[] = [];
  const store = new StoryStore(account, {
    discard: (path) => void discarded.push(path),
    onFailure: ({ message }) => void failures.push(message),
  });
  const isAsked = (type: string) => asked.some((request) => request['@type'] === type);
  /** Waits for a request, answers it, and runs everything that follows. */
  const answer = async (type: string, record: object) => {
    // Polls because a request may depend on an earlier answer: postStory is sent only after
    // createPrivateChat has been answered.
    await expect.poll(() => isAsked(type)).toBe(true);
    // Finds the first request of this type, so a type can be answered only once per store.
    const request = asked.find((one) => one['@type'] === type)!;
    client.receive({ ...record, '@extra': request['@extra'] } as TdRecord);
    // setImmediate fires after the waiting promise callbacks, so the chain from `invoke` through
    // `post` has moved on by then.
    await new Promise(setImmediate);
  };
  // The store needs the user's own id: without it, `post` throws 'Not signed in' before sending
  // anything.
  tell(make('updateOption', { name: 'my_id', value: make('optionValueInteger', { value: String(ME) }) }));
  return { store, asked, tell, answer, discarded, failures };
}

/**
 * `more` can replace the main list or add fields, but not the order or the stories, which are set
 * after it.
 */
const ring = (chat_id: number, order: string | number, ids: readonly number[], more: Partial<td.chatActiveStories> = {}): TdUpdate =>
  make('updateChatActiveStories', {
    active_stories: {
      ...make('chatActiveStories', { chat_id, list: make('storyListMain'), ...more }),
      // TDLib sends large orders as strings.
      order: order as number,
      stories: ids.map((story_id) => make('storyInfo', { story_id })),
    },
  });

test('story rings are sorted, follow chat titles, and disappear with their last story', async () => {
  const { store, tell } = withStories();
  const titles = () => store.rings.get().map(({ title, own, unread }) => `${title}${own ? ' own' : ''}${unread ? ' new' : ''}`);
  const chat = (id: number, title: string) => tell(make('updateNewChat', { chat: make('chat', { id, title }) }));
  chat(FRIEND, 'Mira');
  chat(8, 'Ned');
  chat(ME, 'Me');
  // As a number, 9007199254740993 would round to 9007199254740992, the order of the user's own
  // ring, so the store compares BigInts. Ned's only story has id 1, which is also the last one
  // read, so his ring isn't new.
  tell(ring(8, '9007199254740993', [1], { max_read_story_id: 1 }));
  tell(ring(FRIEND, '9007199254740994', [1]));
  tell(ring(ME, '9007199254740992', [1]));
  expect(titles()).toEqual(['Mira new', 'Ned', 'Me own new']);
  tell(make('updateChatTitle', { chat_id: 8, title: 'Ned the Tall' }));
  // The new title reaches the ring through the chat list's revision and not through a story
  // update, so this waits for it.
  await expect.poll(titles).toEqual(['Mira new', 'Ned the Tall', 'Me own new']);
  // Order 0 removes a ring. The next update removes one despite its order of 1, because it is no
  // longer in the main list.
  tell(ring(FRIEND, 0, []));
  tell(ring(ME, 1, [1], { list: make('storyListArchive') }));
  expect(titles()).toEqual(['Ned the Tall']);
});

test('watching starts at the first unseen story, or at the oldest one', () => {
  const stories = [5, 7, 9].map((id) => ({ id, date: 0, closeFriends: false }));
  // With 7 read, 9 is the first higher id. With 9 read, none is higher, so it starts again at 5.
  for (const [maxRead, start] of [
    [0, 5],
    [7, 9],
    [9, 5],
  ] as const)
    expect(startStoryId({ stories, maxRead })).toBe(start);
  expect(startStoryId({ stories: [], maxRead: 0 })).toBeUndefined();
});

/**
 * The store looks up the file by `old_story_id`. The final id, 3, plays no part in that.
 */
const done = (id = TEMPORARY) => make('updateStoryPostSucceeded', { old_story_id: id, story: make('story', { id: 3 }) });
const failed = (id = TEMPORARY) =>
  make('updateStoryPostFailed', { story: make('story', { id }), error: make('error', { code: 400, message: 'STORIES_TOO_MUCH' }) });
const posted = make('story', { id: TEMPORARY });

// After the steps come the message with which `post` rejects, or null if it resolves, and the
// failures passed to `onFailure`. A failure is reported in one of these ways, never both: once
// `post` has resolved, only `onFailure` is left.
test.each([
  ['the outcome follows the answer', [posted, done()], null, []],
  ['the outcome comes first', [done(), posted], null, []],
  ['it fails after the answer', [posted, failed()], null, ['postStory: 400 STORIES_TOO_MUCH']],
  ['it fails before the answer', [failed(), posted], 'postStory: 400 STORIES_TOO_MUCH', []],
  ['it is refused', [make('error', { code: 400, message: 'NO' })], 'postStory: 400 NO', []],
] as const)('the file of a story is kept until its outcome is known, and deleted once: %s', async (_, steps, thrown, later) => {
  const { store, tell, answer, discarded, failures } = withStories();
  // Both handlers are attached at once, so a rejection during the steps is already handled and
  // becomes a plain message to compare.
  const post = store.post({ path: '/a', video: false }, 'Look', 'contacts').then(
    () => null,
    ({ message }: Error) => message,
  );
  await answer('createPrivateChat', make('chat', { id: ME }));
  // The outcome of another story must not count.
  tell(done(-9));
  for (const [at, step] of steps.entries()) {
    // Checked before each step, the last one included, so only the final step may release the
    // file.
    expect([discarded, uploadingPaths()], `before step ${at}`).toEqual([[], ['/a']]);
    if (step['@type'] === 'story' || step['@type'] === 'error') await answer('postStory', step);
    else tell(step);
  }
  expect(await post).toBe(thrown);
  expect([discarded, uploadingPaths(), failures]).toEqual([['/a'], [], later]);
  // A repeated outcome finds no pending file and no running post, so it must not delete the file
  // again.
  tell(done());
  expect(discarded).toEqual(['/a']);
  forgetUploads();
});

test('a video is posted with its exact duration', async () => {
  const { store, asked, answer } = withStories();
  void store.post({ path: '/a.mp4', video: true, duration: 6.25 }, 'Sun', 'close_friends');
  await answer('createPrivateChat', make('chat', { id: ME }));
  expect(asked.at(-1)).toMatchObject({
    '@type': 'postStory',
    chat_id: ME,
    content: { '@type': 'inputStoryContentVideo', video: { path: '/a.mp4' }, duration: 6.25 },
    caption: { text: 'Sun' },
    privacy_settings: { '@type': 'storyPrivacySettingsCloseFriends' },
    active_period: 86_400,
  });
  // postStory was never answered, so the path would otherwise stay registered for later tests.
  forgetUploads();
});

test('only our own stories can be changed, and excluded users stay excluded', async () => {
  const { store, asked } = withStories();
  const privacy_settings = make('storyPrivacySettingsEveryone', { except_user_ids: [FRIEND] });
  const own = make('story', { id: 3, poster_chat_id: ME, can_set_privacy_settings: true, can_be_deleted: true, privacy_settings });
  // Each case breaks one condition of an otherwise permitted change. Being editable doesn't
  // replace the right to set the privacy. `remove` ignores the audience passed to it.
  for (const [part, task] of [
    [{ poster_chat_id: FRIEND }, 'setPrivacy'],
    [{ can_set_privacy_settings: false, can_be_edited: true }, 'setPrivacy'],
    [{ poster_chat_id: FRIEND }, 'remove'],
    [{ can_be_deleted: false }, 'remove'],
  ] as const)
    await expect(store[task]({ ...own, ...part }, 'contacts'), JSON.stringify(part)).rejects.toThrow('Not your story');
  // The refusals must come before any request is sent.
  expect(asked.filter(({ '@type': type }) => String(type).includes('Story'))).toEqual([]);

  const sent = (audience: StoryAudience) => {
    // `setPrivacy` reaches the transmit function before its first pause, so the request can be
    // read at once, although it is never answered.
    void store.setPrivacy(own, audience);
    return asked.at(-1)!['privacy_settings'] as td.StoryPrivacySettings;
  };
  for (const audience of ['everyone', 'contacts', 'close_friends'] as const)
    expect(audienceOf({ privacy_settings: sent(audience) })).toBe(audience);
  // The list of excluded users moves from the 'everyone' setting to the 'contacts' one.
  expect(sent('contacts')).toEqual({ '@type': 'storyPrivacySettingsContacts', except_user_ids: [FRIEND] });
});
