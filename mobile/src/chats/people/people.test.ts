import { expect, test } from 'vitest';
import { b64Encode, ChatKeys, type SealedChatKey, sodiumReady } from '../../crypto';
import { ChatService } from '../list/chat-service';
import { openDirectChat } from './people';

test('a new direct chat uses the colleague’s current key, not the one from the loaded list', async () => {
  const sodium = await sodiumReady();
  const [me, old, now] = [sodium.crypto_box_keypair(), sodium.crypto_box_keypair(), sodium.crypto_box_keypair()];
  const marcus = { id: 2, login: 'marcus', public_key: b64Encode(old.publicKey) };
  let keys: SealedChatKey[] = [];
  const api = {
    get: async (path: string) => {
      if (!path.startsWith('/api/users?')) return { conversations: [], avatars: {}, archived_count: 0 } as never;
      return {
        data: [
          { ...marcus, id: 5, login: 'marcus.junior' },
          { ...marcus, public_key: b64Encode(now.publicKey) },
        ],
      } as never;
    },
    post: async (_path: string, body: object = {}) => {
      ({ keys } = body as { keys: SealedChatKey[] });
      return { id: 'c' } as never;
    },
  };
  const chats = new ChatService(api, () => null);
  await openDirectChat({ api, chats, me: { id: 1, publicKey: me.publicKey } }, marcus);
  const theirs = new ChatKeys({ userId: 2, publicKey: now.publicKey, secretKey: now.privateKey });
  await theirs.load('c', keys);
  expect(theirs.get('c', 1)).toHaveLength(32);
});
