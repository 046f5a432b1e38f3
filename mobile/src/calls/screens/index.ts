export { CallScreen } from './call-screen';
export { CallsScreen } from './calls-screen';
export { GroupCallScreen } from './group-call-screen';
export { LockedGroupCall } from './locked-group-call';
export * from './telegram';
