import { Alert } from '../../desktop/alert';
import { errorText, t } from '../../i18n';
import { dropUpload, StoryStore, type TgAccount } from '../../tg-core';
import { fileAccess } from '../files/file-access';

/** Shows the failure as an alert. The user has left the screen by then, and would think that the story was posted. */
function sayNotPosted(failure: unknown): void {
  const text = errorText(failure);
  if (text) Alert.alert(t('tg_story_post'), text);
}

/** Returns the account's story store, which all views share. */
export const phoneStories = (account: TgAccount): StoryStore =>
  account.feature('stories', () => {
    const discard = (path: string) => void dropUpload(path).then(() => fileAccess(account).refetchDeleted());
    return new StoryStore(account, { discard, onFailure: sayNotPosted });
  });
