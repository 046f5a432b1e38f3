import { useEffect, useRef, useState } from 'react';
import { useOverLock } from '../../chats';
import { Alert } from '../../desktop/alert';
import { chooseFiles } from '../../desktop/files-chooser';
import { DropTooLargeError } from '../../desktop/files-drop';
import { errorText, t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { copyInto, dropUpload, STORIES, type StoryAudience, type StoryFile } from '../../tg-core';
import { Column } from '../../ui/column';
import { Button, Form, Field, Hint, Screen } from '../../ui/screen-kit';
import type { ScreenProps } from '../../ui/stack';
import { useAccount } from '../hooks';
import { Choice } from '../setting-controls';
import { phoneStories } from './phone-stories';
import { AUDIENCES } from './story-bars';
import { NoStoryError, storyFile, StoryTooLongError } from './story-file';

function failureText(failure: unknown): string {
  if (failure instanceof NoStoryError) return t('media_unshown');
  if (failure instanceof StoryTooLongError) return t('ig_publish_story_length');
  if (failure instanceof DropTooLargeError) return t('shell_drop_too_large', { name: failure.fileName });
  return errorText(failure);
}

const drop = (file: StoryFile | null) => void (file && dropUpload(file.path));

/** Posts a picture or a video as a story. The user's input is kept while TDLib restarts. */
export function TgStoryPostScreen({ route, navigation }: ScreenProps<{ account: string }>) {
  useLocale();
  const account = useAccount(route.params.account);
  const [file, setFile] = useState<StoryFile | null>(null);
  const [caption, setCaption] = useState('');
  const [audience, setAudience] = useState<StoryAudience>('contacts');
  const [busy, setBusy] = useState<'picking' | 'posting' | null>(null);
  const [error, setError] = useState<string | null>(null);
  const restoreCaption = useOverLock(`tg-story:${route.params.account}`, busy === 'posting' ? '' : caption, setCaption);
  /** The copied file that this screen still has to delete. */
  const held = useRef<StoryFile | null>(null);
  const isMounted = useRef(true);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      drop(held.current);
    };
  }, []);
  const hold = (next: StoryFile | null) => {
    held.current = next;
    setFile(next);
  };

  const run = async (what: 'picking' | 'posting', task: () => Promise<void>) => {
    setBusy(what);
    setError(null);
    try {
      await task();
    } catch (failure) {
      const text = failureText(failure);
      if (!isMounted.current && what === 'posting') {
        restoreCaption(caption);
        // The user has left the screen, so only an alert can show the failure.
        if (text) Alert.alert(t('tg_story_post'), text);
      }
      setError(text);
    } finally {
      setBusy(null);
    }
  };
  const pick = async () => {
    const [chosen] = await chooseFiles({ accept: 'image/*,video/*' });
    if (!chosen || !isMounted.current) return;
    await run('picking', async () => {
      const next = await storyFile(chosen, copyInto(account!.outgoing(STORIES)));
      if (!isMounted.current) return drop(next);
      drop(held.current);
      hold(next);
    });
  };
  const post = () =>
    run('posting', async () => {
      // From here on the store deletes the file, even if posting fails.
      hold(null);
      await phoneStories(account!).post(file!, caption, audience);
      navigation.goBack();
    });
  const longest = Number(account?.core.option('story_caption_length_max'));

  return (
    <Screen top>
      <Column>
        <Form
          title={t('tg_story_publish')}
          ready={busy === 'posting' || (account !== undefined && file !== null && busy === null)}
          busy={busy === 'posting'}
          error={error}
          onSubmit={() => void post()}
        >
          <Button
            kind="secondary"
            title={t('tg_story_pick')}
            busy={busy === 'picking'}
            disabled={busy === 'posting' || !account}
            onPress={() => void pick()}
          />
          {file && <Hint>{file.path.split(/[\\/]/).at(-1)}</Hint>}
          <Field
            label={t('tg_story_caption')}
            rows={3}
            value={caption}
            maxLength={longest || undefined}
            readOnly={busy === 'posting'}
            onText={setCaption}
          />
          <Choice
            title={t('tg_story_audience')}
            values={AUDIENCES}
            current={audience}
            name={(each) => t(`tg_story_${each}`)}
            disabled={busy === 'posting'}
            onPick={setAudience}
          />
        </Form>
      </Column>
    </Screen>
  );
}
