export * from '../tg-core';
export * from './chat-avatar';
export * from './chat-row';
export * from './hooks';
export * from './services';
export * from './source-mark';
export * from './stories';
