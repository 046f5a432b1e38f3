import { afterAll, beforeAll, expect, test } from 'vitest';
import { portrait } from '../../../../standins/site/demo/portraits';
import { type Organisation, startOrganisation } from '../../../../tests/people';
import { ensureSavedChat } from './people';
import { AVATAR_MAX_BYTES, ProfileService } from './profile-service';

let organisation: Organisation<'anna'>;
beforeAll(async () => {
  organisation = await startOrganisation('anna');
});
afterAll(() => organisation.close());

test('a profile photo can be set and removed, and one that is too large is never uploaded', async () => {
  const { site, people } = organisation;
  const { api, raw } = people.anna;
  const profile = new ProfileService({
    get: (path) => api.get(path),
    post: (path, body) => api.post(path, body),
    // The page's upload code needs a browser API that Node doesn't have.
    upload: async (path, [bytes], type) => (await raw.send('POST', path, Buffer.from(bytes!), { 'content-type': type })).body,
  });
  const look = { background: '#336699', skin: '#ffddcc', hair: '#442211', style: 'short', clothes: '#112233' } as const;
  const photo = portrait(look, 1);
  const id = await profile.uploadAvatar(photo);
  await people.anna.chats.refreshList();
  expect(people.anna.chats.list.get().avatars[people.anna.id]).toBe(id);
  const before = site.control.log().length;
  await expect(profile.uploadAvatar(new Uint8Array(AVATAR_MAX_BYTES + 1))).rejects.toMatchObject({ code: 'invalid_image' });
  expect(site.control.log()).toHaveLength(before);
  await profile.removeAvatar();
  await people.anna.chats.refreshList();
  expect(people.anna.chats.list.get().avatars[people.anna.id]).toBeNull();
});

test('the Touch ID record is deleted only when this computer is removed from the trusted devices', async () => {
  const { api } = organisation.people.anna;
  const profile = new ProfileService(api);
  const trust = async () => (await api.post<{ id: number }>('/api/profile/devices/trust')).id;
  // Each new trusted device replaces the current one, so the site marks the last one as current.
  const [other, labelled, current] = [await trust(), await trust(), await trust()];
  const forgotten: number[] = [];
  for (const id of [other, labelled, current]) {
    await profile.removeTrusted(id, await profile.trusted(), async () => forgotten.push(id), labelled);
  }
  expect(forgotten).toEqual([labelled, current]);
  expect(await profile.trusted()).toEqual([]);
});

test('ending a session that has already ended is no failure', async () => {
  const profile = new ProfileService(organisation.people.anna.api);
  const [own] = await profile.sessions();
  expect(await profile.endSession('gone')).toMatchObject([{ id: own!.id, current: true }]);
});

test('the chat for saved messages is created only once', async () => {
  const { id, api, chats, keys } = organisation.people.anna;
  const open = () => ensureSavedChat(api, chats, { id, publicKey: keys.publicKey });
  const saved = await open();
  expect(chats.row(saved)).toMatchObject({ saved: true });
  expect(await chats.chatKey(saved, 1)).toHaveLength(32);
  const before = organisation.site.control.log().length;
  expect(await open()).toBe(saved);
  expect(organisation.site.control.log()).toHaveLength(before);
});
