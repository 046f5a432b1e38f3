/*
 * Lets the user choose a reaction from a popover of emoji grouped by category. The groups and
 * their contents come from the `EMOJI` table, and a press passes the emoji up through `onPick`. No
 * state is held here: the caller controls `visible`.
 */
import { t } from '../../i18n';
import { Pressable, Text, View } from '../../ui/kit';
import { Popover, PopoverCard } from '../../ui/popover';
import { focusRing, useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { EMOJI, type EmojiCategory } from '../messages/emoji';

export interface ReactionPickerProps {
  visible: boolean;
  /** Called with the chosen emoji. The caller then closes the picker. */
  onPick: (emoji: string) => void;
  /**
   * Handed to the popover as it is. Pressing an emoji calls only `onPick`.
   */
  onClose: () => void;
}

/** A popover with all emoji that can be used as reactions. */
export const ReactionPicker = ({ visible, onPick, onClose }: ReactionPickerProps) => (
  <Popover visible={visible} onClose={onClose}>
    <Emoji onPick={onPick} />
  </Popover>
);

/**
 * Categories appear in the key order of `EMOJI`; the cast is needed because `Object.keys` returns
 * plain strings. Each category also forms a text key, `emoji_` plus its name, so a new one needs a
 * matching text. The grid has eight equal columns, so 20 emoji take three rows. `flex: 'none'`
 * keeps a group at its full height, so that the list scrolls beyond 320 px instead of squeezing
 * its groups.
 */
function Emoji({ onPick }: Pick<ReactionPickerProps, 'onPick'>) {
  const { text, muted } = useTheme();
  return (
    <PopoverCard label={t('reactions_title')} style={{ width: 340, padding: 8, gap: 6 }}>
      <Text style={{ color: text, fontSize: TYPE.header, fontWeight: 600 }}>{t('reactions_title')}</Text>
      <View style={{ maxHeight: 320, overflowY: 'auto' }}>
        {(Object.keys(EMOJI) as EmojiCategory[]).map((category) => (
          <View key={category} role="group" aria-label={t(`emoji_${category}`)} style={{ flex: 'none' }}>
            <Text style={{ padding: '6px 4px 2px', color: muted, fontSize: TYPE.section }}>{t(`emoji_${category}`)}</Text>
            <div style={{ display: 'grid', gridTemplateColumns: 'repeat(8, 1fr)' }}>
              {EMOJI[category].map((emoji) => (
                <EmojiButton key={emoji} emoji={emoji} onPick={onPick} />
              ))}
            </div>
          </View>
        ))}
      </View>
    </PopoverCard>
  );
}

/**
 * The focus ring is spread last, so its styles win over the ones before it.
 */
function EmojiButton({ emoji, onPick }: { emoji: string; onPick: ReactionPickerProps['onPick'] }) {
  const { hover, accent } = useTheme();
  return (
    <Pressable
      aria-label={emoji}
      onPress={() => onPick(emoji)}
      style={({ hovered, focused }) => ({
        height: 38,
        alignItems: 'center',
        justifyContent: 'center',
        borderRadius: 8,
        backgroundColor: hovered ? hover : 'transparent',
        fontSize: 22,
        ...focusRing(focused, accent),
      })}
    >
      {emoji}
    </Pressable>
  );
}
