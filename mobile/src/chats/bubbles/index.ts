export { AlbumBody, MessageBody, type AlbumBodyProps, type MessageBodyProps } from './message-body';
export { CallChip } from './call-chip';
export { DateChip, ServiceChip } from '../../ui/feed-chips';
export { MessageBubble, type MessageBubbleProps } from './message-bubble';
export { messageText } from './message-text';
export { ReactionPicker, type ReactionPickerProps } from './reaction-picker';
export { TextBody } from './text-body';
export { ThreadLink, ThreadStrip } from './thread-links';
export { TopicLabel } from './topic-label';
