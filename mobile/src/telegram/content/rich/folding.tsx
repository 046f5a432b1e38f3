import { useState, type ReactNode } from 'react';
import type { td } from '../../../tg-core';
import { Icon } from '../../../ui/icon';
import { Pressable, View } from '../../../ui/kit';
import { focusRing, useTheme } from '../../../ui/theme';
import type { RichRenderContext } from './context';
import { Credit, RichTextView } from './rich-text';

const FOLDED = 60;

export function ExpandableQuote({
  text,
  credit,
  context,
}: {
  text: td.RichText | undefined;
  credit: td.RichText | undefined;
  context: RichRenderContext;
}) {
  const { accent, accentTint } = useTheme();
  const [open, setOpen] = useState(false);
  return (
    <Pressable
      aria-expanded={open}
      onPress={() => setOpen(!open)}
      style={({ focused }) => ({
        gap: 4,
        padding: '4px 8px',
        borderInlineStart: `3px solid ${accent}`,
        borderRadius: 4,
        backgroundColor: accentTint,
        ...focusRing(focused, accent),
      })}
    >
      <View
        // A click on a link must not fold the quote.
        onClick={(event) => (event.target as Element).closest('[role="link"]') && event.stopPropagation()}
        style={{ maxHeight: open ? undefined : FOLDED, overflow: 'hidden' }}
      >
        <RichTextView text={text} context={context} />
      </View>
      <Credit text={credit} context={context} />
      <View style={{ alignSelf: 'flex-end' }}>
        <Icon name={open ? 'arrow-up' : 'chevron-down'} size={14} color={accent} />
      </View>
    </Pressable>
  );
}

interface DetailsBlockProps {
  header: td.RichText;
  startsOpen: boolean;
  context: RichRenderContext;
  /** Called only while the block is open. */
  body: () => ReactNode;
}

export function DetailsBlock({ header, startsOpen, context, body }: DetailsBlockProps) {
  const { accent, line, muted } = useTheme();
  const [open, setOpen] = useState(startsOpen);
  return (
    <View style={{ border: `1px solid ${line}`, borderRadius: 8 }}>
      <Pressable
        aria-expanded={open}
        onPress={() => setOpen(!open)}
        style={({ focused }) => ({
          flexDirection: 'row',
          alignItems: 'center',
          justifyContent: 'space-between',
          gap: 8,
          padding: '6px 10px',
          borderRadius: 8,
          ...focusRing(focused, accent),
        })}
      >
        <RichTextView text={header} context={context} style={{ fontWeight: 600 }} />
        <Icon name={open ? 'chevron-down' : 'chevron-right'} size={16} color={muted} />
      </Pressable>
      {open && <View style={{ gap: 8, padding: '0 10px 8px' }}>{body()}</View>}
    </View>
  );
}
