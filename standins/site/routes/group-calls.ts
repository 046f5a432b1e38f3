import { chatOf } from '../chats';
import type { Group } from '../http';

export const groupCalls: Group = (site, { get }) => {
  // This site has no media server.
  get('/api/conversations/:id/group-call', (call) => {
    chatOf(site, call);
    return { call: null, enabled: false };
  });
};
