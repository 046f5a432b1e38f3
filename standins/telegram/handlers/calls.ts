import { endCall } from '../calls';
import { ok } from '../records';
import type { Handlers } from './handler';

export const callHandlers: Handlers = {
  discardCall(client, { call_id }) {
    endCall(client, call_id, 'callDiscardReasonDeclined');
    return ok;
  },
};
