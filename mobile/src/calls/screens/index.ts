export { CallsScreen } from './calls-screen';
export { CallScreen } from './call-screen';
export { CallButtons } from './telegram/call-buttons';
export { TgCallOverlay } from './telegram/call-overlay';
export { GroupCallScreen } from './group-call-screen';
