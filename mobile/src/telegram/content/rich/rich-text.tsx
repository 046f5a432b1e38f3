import { useMemo, type CSSProperties, type ReactNode } from 'react';
import { richFormatted, type td } from '../../../tg-core';
import { View } from '../../../ui/kit';
import { CODE_FONT } from '../../../ui/message-text';
import { useTheme } from '../../../ui/theme';
import { TextRuns } from '../entity-text';
import type { RichRenderContext } from './context';

export const sized = (fontSize: number, lineHeight: number, more?: CSSProperties): CSSProperties => ({
  fontSize,
  lineHeight: `${lineHeight}px`,
  ...more,
});
export const SMALL = sized(13, 17);
export const MONO = sized(13, 18, { fontFamily: CODE_FONT, whiteSpace: 'pre' });

export interface RichTextViewProps {
  text: td.RichText | undefined;
  context: RichRenderContext;
  style?: CSSProperties;
  /** The level of a heading. Screen readers use it to navigate in a long post. */
  heading?: number;
}

/** A formatted text. Renders nothing if it is blank. */
export function RichTextView({ text, context, style, heading }: RichTextViewProps) {
  const formatted = useMemo(() => richFormatted(text), [text]);
  if (formatted.text.trim() === '') return null;
  const aligned: CSSProperties | undefined = context.rtl ? { direction: 'rtl', textAlign: 'right', ...style } : style;
  const { account, onLink, colors } = context;
  const look = { ...(aligned && { style: aligned }), ...(heading && { heading }) };
  return <TextRuns text={formatted} account={account} onLink={onLink} colors={colors} {...look} />;
}

export function Credit({ text, context, style }: RichTextViewProps) {
  return text ? <RichTextView text={text} context={context} style={{ ...SMALL, color: context.colors.muted, ...style }} /> : null;
}

export const BlockCaption = ({ caption, context }: { caption: td.pageBlockCaption | undefined; context: RichRenderContext }) =>
  caption && (
    <>
      <Credit text={caption.text} context={context} />
      <Credit text={caption.credit} context={context} style={{ fontStyle: 'italic' }} />
    </>
  );

/** A frame for code. Long lines scroll instead of wrapping. */
export function CodeFrame({ children }: { children: ReactNode }) {
  const { panel2, line } = useTheme();
  return (
    <View
      style={{
        display: 'block',
        padding: '6px 8px',
        border: `1px solid ${line}`,
        borderRadius: 6,
        backgroundColor: panel2,
        overflowX: 'auto',
      }}
    >
      {children}
    </View>
  );
}

export function Quote({ tinted = true, children }: { tinted?: boolean; children: ReactNode }) {
  const { accent, accentTint } = useTheme();
  return (
    <View
      style={{
        gap: 4,
        padding: '4px 8px',
        borderInlineStart: `3px solid ${accent}`,
        borderRadius: 4,
        backgroundColor: tinted ? accentTint : undefined,
      }}
    >
      {children}
    </View>
  );
}
