import { Alert } from '../../desktop/alert';
import { discardUpload } from '../../desktop/files-picker';
import { errorText, t } from '../../i18n';
import { StoryStore, type TgAccount } from '../../tg-core';

const discard = (path: string) => void discardUpload(path).catch(() => {});

/** The user has left the screen by then, and would take the story for posted. */
function sayNotPosted(failure: unknown): void {
  const text = errorText(failure);
  if (text) Alert.alert(t('tg_story_post'), text);
}

/** The account's one store of stories. */
export const phoneStories = (account: TgAccount): StoryStore =>
  account.feature('stories', () => new StoryStore(account, { discard, onFailure: sayNotPosted }));
