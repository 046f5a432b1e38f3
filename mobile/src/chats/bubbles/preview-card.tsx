/*
 * Shows the card of a link below a text message. `bubblePreview` decides what part of the received
 * preview may appear, and `PreviewCard` draws whichever fields are left, or nothing.
 */
import { safeThumb, type TextPayload } from '../../crypto';
import { Text } from '../../ui/kit';
import { LinkCard } from '../../ui/link-card';
import { useTheme } from '../../ui/theme';
import { extractLinks, validPreview } from '../messages/links';
import type { LinkPreview } from '../messages/payload';
import { ReceivedPicture } from '../../ui/received-picture';

/** Returns the preview to show below a text, or null if the text doesn't contain the preview's link. */
export function bubblePreview({ text, preview }: Pick<TextPayload, 'text' | 'preview'>): LinkPreview | null {
  const valid = preview === undefined ? null : validPreview(preview);
  // The preview's address must be among the links found in the text. A card for one address under
  // a text that links only to another is dropped, so a sender can't attach an unrelated card.
  if (!valid || !extractLinks(text).includes(valid.url)) return null;
  const { image, ...rest } = valid;
  // A picture that `safeThumb` turns down costs only the picture: the site, title and description
  // still appear.
  return safeThumb(image) === null ? rest : valid;
}

export function PreviewCard({ payload }: { payload: TextPayload }) {
  const { accentText, text, muted } = useTheme();
  const preview = bubblePreview(payload);
  if (!preview) return null;
  // Each field is optional when drawn. The label falls back to the description only if the title
  // is null or undefined.
  const { url, image, site, title, description } = preview;
  return (
    <LinkCard url={url} label={title ?? description} gap={4}>
      {image && (
        <ReceivedPicture src={image} style={{ width: 220, maxWidth: '100%', aspectRatio: 1.91, borderRadius: 8, objectFit: 'cover' }} />
      )}
      {site && (
        <Text lines={1} style={{ color: accentText, fontWeight: 600 }}>
          {site}
        </Text>
      )}
      {title && (
        <Text dir="auto" lines={2} style={{ color: text, fontWeight: 600 }}>
          {title}
        </Text>
      )}
      {description && (
        <Text dir="auto" lines={3} style={{ color: muted }}>
          {description}
        </Text>
      )}
    </LinkCard>
  );
}
