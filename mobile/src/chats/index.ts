export { ChatService, type ChatEvent, type ChatListState, type ConversationRow } from './chat-service';
