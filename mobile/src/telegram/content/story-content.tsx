import { t } from '../../i18n';
import { Icon } from '../../ui/icon';
import { Pressable } from '../../ui/kit';
import { useNavigation } from '../../ui/stack';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import type { PropsOf } from './props';

/** A link to a story that was shared, or that mentions somebody. */
export function StoryContent({ account, content }: PropsOf<'messageStory'>) {
  const { accent, accentText } = useTheme();
  const navigation = useNavigation();
  const { story_poster_chat_id: chat, story_id: story } = content;
  if (typeof chat !== 'number' || typeof story !== 'number') return null;
  return (
    <Pressable
      onPress={() => navigation.push('TgStories', { account: account.key, chat, story })}
      style={({ focused }) => ({
        ...focusRing(focused, accent),
        flexDirection: 'row',
        alignItems: 'center',
        alignSelf: 'flex-start',
        gap: 6,
        padding: '4px 0',
        color: accentText,
        fontSize: TYPE.message,
      })}
    >
      <Icon name="play" size={16} color={accentText} />
      {t('tg_stories')}
    </Pressable>
  );
}
