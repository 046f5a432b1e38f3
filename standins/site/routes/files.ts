/*
 * Uploads, serves and copies files, each of which belongs to a message. An upload is one binary
 * frame: its head holds the message fields and its stream holds the file. Uploads and copies then
 * pass through checkDraft and postMessage, and a download reads the stream back from the message.
 */
import { chatOf, undeletedMessage, accessTo } from '../chats';
import { FRAME_LIMIT, readFrame } from '../frame';
import { BinaryResponse, type AddRoutes } from '../http';
import { checkDraft, placeFields, post as postMessage } from '../posting';
import { Refusal } from '../refusals';
import { id, oneOf, record, sealed } from '../validation';

export const FRAME_TYPE = 'application/vnd.tessa.file-secret';

export const files: AddRoutes = (site, { get, post }) => {
  const kind = oneOf('image', 'file');

  post(
    '/api/conversations/:id/files',
    (call) => {
      const access = chatOf(site, call);
      if (call.type !== FRAME_TYPE) throw new Refusal('invalid_request');
      const { head, stream } = readFrame(call.bytes);
      // The fields come from the frame's head, not from call.read, so they are validated here by
      // hand.
      const body = record({ kind, ...sealed, ...placeFields }, site.settings.strict)(head);
      return { id: postMessage(site, access, checkDraft(site, access, { ...body, stream })) };
    },
    { limit: FRAME_LIMIT },
  );

  get('/api/conversations/:id/files/:mid', (call) => {
    const { stream } = undeletedMessage(site, chatOf(site, call), call.params.mid);
    // Messages without a file, such as texts, have no stream.
    if (!stream) throw new Refusal('not_found');
    return new BinaryResponse(stream);
  });

  post('/api/conversations/:id/files/copy', (call) => {
    const target = chatOf(site, call);
    const { from_conversation_id, from_message_id, ...body } = call.read({
      from_conversation_id: id,
      from_message_id: id,
      kind,
      ...sealed,
    });
    // The source is looked up with the user's own access to that chat. The stream is reused, but
    // the sealed fields come new from the request.
    const { stream } = undeletedMessage(site, accessTo(site, from_conversation_id, call.user), from_message_id);
    if (!stream) throw new Refusal('not_found');
    return { id: postMessage(site, target, checkDraft(site, target, { ...body, stream })) };
  });
};
