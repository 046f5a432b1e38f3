import { plainText } from '../../../tg-core/content';
import type { td } from '../../../tg-core';
import { Pressable, Text } from '../../../ui/kit';
import { confirmOpenLink } from '../../../ui/open-link';
import { focusRing, useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';

const MAX_DESCRIPTION = 400;

export function LinkPreviewCard({ preview }: { preview: td.linkPreview }) {
  const { accent, accentText, text, muted } = useTheme();
  const { url, site_name: site, title } = preview;
  const description = plainText(preview.description, MAX_DESCRIPTION);
  return (
    <Pressable
      role="link"
      aria-label={title || description || url}
      onPress={() => confirmOpenLink(url)}
      style={({ focused }) => ({
        gap: 2,
        margin: '4px 0 2px',
        paddingInlineStart: 8,
        borderInlineStart: `3px solid ${accent}`,
        fontSize: TYPE.preview,
        overflowWrap: 'anywhere',
        ...focusRing(focused, accent),
      })}
    >
      {site && <Text style={{ color: accentText, fontWeight: 600 }}>{site}</Text>}
      {title && <Text style={{ color: text, fontWeight: 600 }}>{title}</Text>}
      {description && (
        <Text lines={4} style={{ color: muted }}>
          {description}
        </Text>
      )}
    </Pressable>
  );
}
