export * from '../ig-core';
export * from './hooks';
export * from './marks';
export * from './notifications';
export * from './services';
export * from './thread-row';
