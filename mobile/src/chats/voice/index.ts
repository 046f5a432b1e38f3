export * from './record-buttons';
export * from './round-body';
export * from './unsent-recordings';
export * from './voice-body';
