import { t } from '../i18n';
import type { IgDirectThread } from './records';

/** The line that stands for a thread's last message in lists and notices. */
export function igPreviewText({ preview, previewKind, previewOutgoing }: IgDirectThread): string {
  if (previewKind === 'none') return '';
  const text = previewKind === 'text' ? preview : t(`ig_preview_${previewKind}`);
  return text && previewOutgoing ? t('ig_preview_you', { text }) : text;
}
