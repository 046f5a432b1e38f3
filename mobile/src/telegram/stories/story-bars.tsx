import { QUICK_REACTIONS } from '../../chats';
import { formatDateTime } from '../../core/labels';
import { t } from '../../i18n';
import { audienceOf, plainEmoji, type StoryAudience, type StoryRing, type td, type TgAccount } from '../../tg-core';
import { Pressable, Text, View } from '../../ui/kit';
import type { Navigation } from '../../ui/stack';
import { colorsOf, focusRing } from '../../ui/theme';
import { MEDIA, RADIUS, TYPE } from '../../ui/tokens';
import { TextRuns } from '../content/entity-text';
import { openLink } from '../links';

export const AUDIENCES: readonly StoryAudience[] = ['everyone', 'contacts', 'close_friends'];

/** One bar for each story. The colour marks the current story and the new ones. */
export const StoryMarks = ({ ring: { stories, maxRead }, current }: { ring: StoryRing; current: number | undefined }) => (
  <View aria-hidden style={{ flexDirection: 'row', gap: 4 }}>
    {stories.map(({ id }) => (
      <View
        key={id}
        className="level"
        data-played={id === current || undefined}
        data-seen={id <= maxRead || undefined}
        style={{
          flex: 1,
          height: 3,
          borderRadius: 2,
          backgroundColor: id === current ? MEDIA.text : id > maxRead ? MEDIA.speaking : MEDIA.controlGlass,
        }}
      />
    ))}
  </View>
);

interface BarButtonProps {
  label: string;
  danger?: boolean;
  onPress: () => void;
}

const BarButton = ({ label, danger = false, onPress }: BarButtonProps) => (
  <Pressable
    onPress={onPress}
    style={({ hovered, focused }) => ({
      ...focusRing(focused, MEDIA.text),
      flex: 'none',
      justifyContent: 'center',
      minHeight: 32,
      padding: '0 12px',
      borderRadius: RADIUS.chip,
      backgroundColor: hovered ? MEDIA.control : MEDIA.overlay,
      color: danger ? MEDIA.danger : MEDIA.text,
      fontSize: TYPE.preview,
      fontWeight: 600,
    })}
  >
    {label}
  </Pressable>
);

interface OwnStoryBarProps {
  story: td.story;
  onAudience: (audience: StoryAudience) => void;
  onDelete: () => void;
}

/** The buttons for a story of the user's own: its audience, and "Delete". */
export const OwnStoryBar = ({ story, onAudience, onDelete }: OwnStoryBarProps) => (
  <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: 8, pointerEvents: 'auto' }}>
    {story.can_set_privacy_settings &&
      AUDIENCES.map((audience) => <BarButton key={audience} label={t(`tg_story_${audience}`)} onPress={() => onAudience(audience)} />)}
    {story.can_be_deleted && <BarButton danger label={t('tg_story_delete')} onPress={onDelete} />}
  </View>
);

/** Removes the links of bot commands: a story has no bot to send them to. */
const withoutCommands = (text: td.formattedText): td.formattedText => ({
  ...text,
  entities: text.entities.filter(({ type }) => type['@type'] !== 'textEntityTypeBotCommand'),
});

interface StoryWordsProps {
  account: TgAccount;
  story: td.story;
  own: boolean;
  navigation: Navigation;
}

/** The date, the audience and the caption of a story. */
export function StoryWords({ account, story, own, navigation }: StoryWordsProps) {
  const audience = own ? audienceOf(story) : null;
  const facts = [formatDateTime(story.date), audience && `${t('tg_story_audience')}: ${t(`tg_story_${audience}`)}`];
  const context = { account, chatId: story.poster_chat_id, command: async () => {}, navigation };
  return (
    <>
      <Text style={{ color: MEDIA.text, fontSize: TYPE.small }}>{facts.filter(Boolean).join(' · ')}</Text>
      {story.caption.text !== '' && (
        // Keeps the buttons "Previous" and "Next" in the middle uncovered, as long as a few lines of the caption fit.
        <View style={{ maxHeight: 'clamp(60px, 50vh - 165px, 30vh)', overflowY: 'auto', pointerEvents: 'auto', alignSelf: 'flex-start' }}>
          <TextRuns
            text={withoutCommands(story.caption)}
            account={account}
            colors={colorsOf('dark')}
            onLink={(link) => void openLink(link, context)}
            style={{ color: MEDIA.text, fontSize: TYPE.message, overflowWrap: 'anywhere', whiteSpace: 'pre-wrap' }}
          />
        </View>
      )}
    </>
  );
}

/** The reactions for somebody else's story. Pressing the chosen one again removes it. */
export function ReactionBar({ story, onReact }: { story: td.story; onReact: (emoji: string | undefined) => void }) {
  const type = story.chosen_reaction_type;
  const chosen = type?.['@type'] === 'reactionTypeEmoji' ? plainEmoji(type.emoji) : null;
  return (
    <View role="group" aria-label={t('tg_story_react')} style={{ flexDirection: 'row', gap: 4, pointerEvents: 'auto' }}>
      {QUICK_REACTIONS.map((emoji) => {
        const isChosen = plainEmoji(emoji) === chosen;
        return (
          <Pressable
            key={emoji}
            aria-label={emoji}
            aria-pressed={isChosen}
            onPress={() => onReact(isChosen ? undefined : emoji)}
            style={({ hovered, focused }) => ({
              ...focusRing(focused, MEDIA.text),
              flex: '0 1 40px',
              height: 40,
              alignItems: 'center',
              justifyContent: 'center',
              borderRadius: 20,
              fontSize: 22,
              backgroundColor: isChosen ? MEDIA.speaking : hovered ? MEDIA.control : 'transparent',
            })}
          >
            {emoji}
          </Pressable>
        );
      })}
    </View>
  );
}
