import { dropUpload, type TgAccount, Uploads } from '../../tg-core';
import { fileAccess } from '../files/file-access';

/** A small file is sent before the chat has drawn the picture in it. */
const DRAWN_MS = 2000;

async function discard(account: TgAccount, path: string): Promise<void> {
  await dropUpload(path);
  await fileAccess(account).lookAgain();
}

/** The one keeper of an account's files on their way. */
export const uploadsOf = (account: TgAccount): Uploads =>
  account.feature('uploads', () => new Uploads(account, (path) => void setTimeout(discard, DRAWN_MS, account, path)));
