export * from './controllers';
export * from './group-call-status';
