import { afterAll, beforeAll, expect, test } from 'vitest';
import { SiteClient } from './client';
import { type RunningSite, startSite } from './server';
import { addUser, emptyState } from './state';

let site: RunningSite;
beforeAll(async () => {
  const state = emptyState();
  addUser(state, { login: 'anna', name: 'Anna', password: 'a long password' });
  site = await startSite({ state });
});
afterAll(() => site.close());

test('a first sign-in', async () => {
  const client = new SiteClient(site.port, site.publicOrigin);
  const answer = await client.signIn('anna', 'a long password', () => site.control.code('anna'));
  expect(answer).toMatchObject({ status: 200, body: { user: { login: 'anna' } } });
  expect((await client.get('/api/conversations')).body).toEqual({ conversations: [], avatars: { 1: null }, archived_count: 0 });
  const socket = await client.socket();
  await client.join(socket, 'private-user.1');
  socket.close();
});
