import { useEffect, useRef, useState } from 'react';
import { windowShown } from '../../desktop/window-shown';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { chatTitle, startStoryId, type td, type TgAccount } from '../../tg-core';
import { confirm } from '../../ui/confirm';
import { Pressable, Text, View } from '../../ui/kit';
import { listenArrows, StepButton } from '../../ui/media-steps';
import { Spinner } from '../../ui/spinner';
import { useIsScreenVisible, useScreenOptions, type Navigation, type ScreenProps } from '../../ui/stack';
import { focusRing } from '../../ui/theme';
import { MEDIA, TYPE } from '../../ui/tokens';
import { useStore } from '../../ui/use-store';
import { showFailure } from '../chat/open-chat';
import { CenterIcon } from '../content/media-box';
import { watchUser } from '../../ui/user-here';
import { useAccount } from '../hooks';
import { phoneStories } from './phone-stories';
import { OwnStoryBar, ReactionBar, StoryMarks, StoryWords } from './story-bars';
import { StoryMedia } from './story-media';
import { useLoaded, useStory } from './use-story';

interface StoriesParams {
  account: string;
  /** The chat of the person or channel whose stories are shown. */
  chat: number;
  /** The id of the first story to show. */
  story?: number;
}

/** The stories of one person or channel, one at a time. */
export function TgStoriesScreen({ route: { params }, navigation }: ScreenProps<StoriesParams>) {
  useLocale();
  const account = useAccount(params.account);
  return (
    <View style={{ flex: 1, overflow: 'hidden', backgroundColor: MEDIA.background }}>
      {account && <Viewer key={`${account.key}:${params.chat}`} account={account} params={params} navigation={navigation} />}
    </View>
  );
}

interface ViewerProps {
  account: TgAccount;
  params: StoriesParams;
  navigation: Navigation;
}

function Viewer({ account, params, navigation }: ViewerProps) {
  const { chat } = params;
  const store = phoneStories(account);
  const ring = useStore(store.rings, (rings) => rings.find(({ chatId }) => chatId === chat));
  const loaded = useLoaded(store);
  const [current, setCurrent] = useState(params.story);
  const [asked, setAsked] = useState(params);
  if (asked !== params) {
    // The user has pressed the ring again: start with the stories that are new now.
    setAsked(params);
    setCurrent(params.story);
  }
  const start = ring && startStoryId(ring);
  // Set only once, since `start` changes when the first story is marked as seen.
  if (current === undefined && start !== undefined) setCurrent(start);
  const { story, failed, refresh } = useStory(store, chat, current);

  const onScreen = useIsScreenVisible();
  const shown = useStore(windowShown) && onScreen;
  useEffect(() => {
    if (current === undefined || !shown) return;
    store.open(chat, current).catch(() => {});
    return () => void store.close(chat, current).catch(() => {});
  }, [store, chat, current, shown]);

  const next = ring?.stories.find(({ id }) => id > (current ?? 0))?.id;
  const previous = current === undefined ? undefined : ring?.stories.findLast(({ id }) => id < current)?.id;
  const area = useRef<HTMLDivElement>(null);
  const latest = useRef(current);
  useEffect(() => {
    latest.current = current;
    // Focus the story, so that Space and Enter control it. The button that had the focus may be gone.
    area.current?.focus({ preventScroll: true });
  }, [current]);
  const goOn = () => (next === undefined ? navigation.goBack() : setCurrent(next));
  useEffect(() => {
    if (onScreen) return listenArrows((step) => (step > 0 ? goOn() : previous !== undefined && setCurrent(previous)));
  });

  const title = useStore(account.chats.revision, () => chatTitle(account.chats.chats.get(chat)));
  useScreenOptions({ title: chat === account.core.meId ? t('tg_story_yours') : title });

  const isFilm = story?.content['@type'] === 'storyContentVideo';
  const [held, setHeld] = useState(false);
  const [paused, setPaused] = useState<number | null>(null);
  const isPaused = paused !== null && paused === current;
  const act = (task: () => Promise<unknown>) => void task().then(refresh, showFailure);
  const remove = (gone: td.story) =>
    confirm({ title: t('tg_story_delete'), action: t('tg_story_delete') }, () => {
      const isHere = watchUser();
      // Go back only if the user is still looking at the deleted story.
      void store.remove(gone).then(() => latest.current === gone.id && isHere() && navigation.goBack(), showFailure);
    });
  const nothing = failed || (current === undefined && loaded && !ring);

  return (
    <>
      {story ? (
        <StoryMedia key={story.id} account={account} story={story} plays={shown && !held && !isPaused} />
      ) : (
        <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center', padding: 24 }}>
          {nothing ? (
            <Text role="alert" style={{ color: MEDIA.text, fontSize: TYPE.message, textAlign: 'center' }}>
              {t('tg_story_expired')}
            </Text>
          ) : (
            <Spinner size={36} color={MEDIA.text} label={t('media_opening')} />
          )}
        </View>
      )}
      {isPaused && <CenterIcon icon="play" />}
      <Pressable
        ref={area}
        data-player
        aria-label={t('tg_stories')}
        onPress={isPaused ? () => setPaused(null) : goOn}
        // A short press shows the next story. A long press pauses the video until it is released.
        onLongPress={() => setHeld(true)}
        onPointerUp={() => setHeld(false)}
        onPointerLeave={() => setHeld(false)}
        onPointerCancel={() => setHeld(false)}
        onKeyDown={(event) => {
          const isSpace = event.key === ' ';
          if (!isSpace && !(event.key === 'Enter' && next === undefined)) return;
          // Neither key closes the last story: the rest of a text typed here would go to the chat below.
          event.preventDefault();
          if (isSpace && isFilm && !event.repeat) setPaused(isPaused ? null : current!);
        }}
        style={({ focused }) => ({ ...focusRing(focused, MEDIA.text), position: 'absolute', inset: 0 })}
      />
      {previous !== undefined && <StepButton side="left" label={t('media_previous')} onPress={() => setCurrent(previous)} />}
      {next !== undefined && <StepButton side="right" label={t('media_next')} onPress={goOn} />}
      <View style={{ ...EDGE, top: 0, gap: 10, padding: '8px 12px 16px', backgroundImage: `linear-gradient(${MEDIA.scrim}, transparent)` }}>
        {ring && ring.stories.length > 1 && <StoryMarks ring={ring} current={current} />}
        {story && store.isOwn(story) && (
          <OwnStoryBar
            story={story}
            onAudience={(audience) => act(() => store.setPrivacy(story, audience))}
            onDelete={() => remove(story)}
          />
        )}
      </View>
      <View
        style={{
          ...EDGE,
          bottom: 0,
          gap: 10,
          padding: '40px 16px 14px',
          // The gradient has its full strength where the text begins.
          ...(story && { backgroundImage: `linear-gradient(transparent, ${MEDIA.scrim} 36px)` }),
        }}
      >
        {/* Screen readers announce every new story. */}
        <div aria-live="polite" style={{ display: 'contents' }}>
          {story && <StoryWords account={account} story={story} own={store.isOwn(story)} navigation={navigation} />}
        </div>
        {story && !store.isOwn(story) && story.can_be_replied && (
          <ReactionBar story={story} onReact={(emoji) => act(() => store.react(chat, story.id, emoji))} />
        )}
      </View>
    </>
  );
}

/** The bars over the story let presses through to it, except on their buttons. */
const EDGE = { position: 'absolute', left: 0, right: 0, pointerEvents: 'none' } as const;
