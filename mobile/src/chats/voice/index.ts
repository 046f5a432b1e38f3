export * from './record-buttons';
export * from './round-body';
export * from './voice-body';
