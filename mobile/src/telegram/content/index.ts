export { AlbumView, type AlbumViewProps } from './album-view';
export { ContentBoundary } from './content-boundary';
export { CustomEmoji, type CustomEmojiProps } from './custom-emoji';
export { EntityText, type EntityTextProps } from './entity-text';
export { MessageContent } from './message-content';
export { hasLink, openInTelegram, OpenInTelegramButton } from './open-in-telegram';
export { openViewer } from './open-viewer';
export type { ContentProps } from './props';
export { UnsupportedContent } from './unsupported-content';
