import { dropUpload, type TgAccount, Uploads } from '../../tg-core';
import { fileAccess } from '../files/file-access';

/** How long to keep the copy of a sent file, as the chat may still be loading the picture from it. */
const DRAWN_MS = 2000;

async function discard(account: TgAccount, path: string): Promise<void> {
  await dropUpload(path);
  await fileAccess(account).refetchDeleted();
}

/** The account's `Uploads`, which keeps copies of files until they are sent. */
export const uploadsOf = (account: TgAccount): Uploads =>
  account.feature('uploads', () => new Uploads(account, (path) => void setTimeout(discard, DRAWN_MS, account, path)));
