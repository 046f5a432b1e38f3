/*
 * Keeps each user's chat folders on the user record. Each route answers with the full list, so a
 * client can replace its copy after a change.
 */
import type { AddRoutes } from '../http';
import { Refusal } from '../refusals';
import { id, listOf, title } from '../validation';
import type { Folder, User } from '../state';

const MOST = 10;

export const folders: AddRoutes = (site, { get, post }) => {
  const fields = { name: title(40), conversation_ids: listOf(id) };
  // Drops repeated ids and chats that are unknown or that the user isn't in. It also runs on
  // reading, because a user can leave a chat after the folder was saved; the stored id stays, so
  // the chat shows again if the user returns.
  const joined = (user: User, ids: string[]) =>
    [...new Set(ids)].filter((chat) => site.state.conversations.get(chat)?.members.has(user.id));
  const all = (user: User) => ({
    folders: user.folders.map((folder) => ({ ...folder, conversation_ids: joined(user, folder.conversation_ids) })),
  });
  const folderOf = (user: User, wanted: string): Folder => {
    // The id in the path is text, so the folder's id is compared as text too.
    const folder = user.folders.find((one) => String(one.id) === wanted);
    if (!folder) throw new Refusal('not_found');
    return folder;
  };

  get('/api/folders', ({ user }) => all(user));

  post('/api/folders', (call) => {
    const { user } = call;
    const { name, conversation_ids } = call.read(fields);
    if (user.folders.length >= MOST) throw new Refusal('too_many');
    // Add it at the end: the client takes the last folder as the one that it has created.
    user.folders.push({ id: site.newNumber(), name, conversation_ids: joined(user, conversation_ids) });
    return all(user);
  });

  post('/api/folders/:id', (call) => {
    const { user } = call;
    const folder = folderOf(user, call.params.id);
    const { name, conversation_ids } = call.read(fields);
    // Changes the folder in place, so it keeps its id and its position.
    Object.assign(folder, { name, conversation_ids: joined(user, conversation_ids) });
    return all(user);
  });

  post('/api/folders/:id/delete', ({ user, params, read }) => {
    const folder = folderOf(user, params.id);
    read({});
    user.folders = user.folders.filter((other) => other !== folder);
    return all(user);
  });
};
