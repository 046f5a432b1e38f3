import { plainText } from '../../../tg-core/content';
import type { td } from '../../../tg-core';
import { Text } from '../../../ui/kit';
import { LinkCard } from '../../../ui/link-card';
import { useTheme } from '../../../ui/theme';

const MAX_DESCRIPTION = 400;

export function LinkPreviewCard({ preview }: { preview: td.linkPreview }) {
  const { accentText, text, muted } = useTheme();
  const { url, site_name: site, title } = preview;
  const description = plainText(preview.description, MAX_DESCRIPTION);
  return (
    <LinkCard url={url} label={title || description || url} gap={2}>
      {site && <Text style={{ color: accentText, fontWeight: 600 }}>{site}</Text>}
      {title && <Text style={{ color: text, fontWeight: 600 }}>{title}</Text>}
      {description && (
        <Text lines={4} style={{ color: muted }}>
          {description}
        </Text>
      )}
    </LinkCard>
  );
}
