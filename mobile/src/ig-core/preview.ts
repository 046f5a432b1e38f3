import { t } from '../i18n';
import type { IgAttachment, IgDirectMessage, IgDirectThread, IgPreviewKind } from './records';

const KINDS: Record<IgAttachment['type'], IgPreviewKind> = {
  image: 'image',
  video: 'video',
  audio: 'audio',
  file: 'unsupported',
  share: 'share',
  story_reply: 'story',
  story_mention: 'story',
};

type Preview = Pick<IgDirectThread, 'preview' | 'previewKind'>;

export function previewOf(message: Pick<IgDirectMessage, 'text' | 'attachments' | 'unsupported'> | undefined): Preview {
  if (!message) return { preview: '', previewKind: 'none' };
  if (message.unsupported) return { preview: '', previewKind: 'unsupported' };
  if (message.text) return { preview: message.text, previewKind: 'text' };
  const [first] = message.attachments;
  return { preview: '', previewKind: first ? KINDS[first.type] : 'none' };
}

const textOf = ({ preview, previewKind }: Preview): string => {
  if (previewKind === 'none') return '';
  return previewKind === 'text' ? preview : t(`ig_preview_${previewKind}`);
};

/** The one-line text of a message, as shown in a reply to it. */
export const igMessageText = (message: IgDirectMessage): string => textOf(previewOf(message));

/** The one-line text of a thread's last message, as shown in lists and notifications. */
export function igPreviewText(thread: IgDirectThread): string {
  const text = textOf(thread);
  return text && thread.previewOutgoing ? t('ig_preview_you', { text }) : text;
}
