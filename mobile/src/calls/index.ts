export * from './group-call-status';
export * from './services';
