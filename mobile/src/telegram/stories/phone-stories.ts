import { Alert } from '../../desktop/alert';
import { errorText, t } from '../../i18n';
import { dropUpload, StoryStore, type TgAccount } from '../../tg-core';
import { fileAccess } from '../files/file-access';

/** The user has left the screen by then, and would take the story for posted. */
function sayNotPosted(failure: unknown): void {
  const text = errorText(failure);
  if (text) Alert.alert(t('tg_story_post'), text);
}

/** The account's one store of stories. */
export const phoneStories = (account: TgAccount): StoryStore =>
  account.feature('stories', () => {
    const discard = (path: string) => void dropUpload(path).then(() => fileAccess(account).lookAgain());
    return new StoryStore(account, { discard, onFailure: sayNotPosted });
  });
