import type { SiteApi } from './site-api';
import type { ChatService } from './list/chat-service';
import { FolderStore } from './list/folders';
import { TopicStore } from './topics/topics';

interface Source {
  api: SiteApi;
  chats: ChatService;
}

let source: Source | null = null;
const topicStores = new Map<string, TopicStore>();
let folders: FolderStore | null = null;

/** Sets the services that the shared stores use. */
export function bindStores(services: Source): void {
  source = services;
}

function bound(): Source {
  if (!source) throw new Error('The chat stores have no services yet.');
  return source;
}

/** Returns the store of a conversation's topics. All screens share it. */
export function topicStoreOf(conversationId: string): TopicStore {
  const { api, chats } = bound();
  const store = topicStores.get(conversationId) ?? new TopicStore(api, chats, conversationId);
  topicStores.set(conversationId, store);
  return store;
}

/** Called at every lock: the topics' previews contain decrypted text. */
export function clearTopicStores(): void {
  for (const store of topicStores.values()) store.reset();
  topicStores.clear();
}

export const folderStore = (): FolderStore => (folders ??= new FolderStore(bound().api));

export function clearFolderStore(): void {
  folders?.reset();
  folders = null;
}
