export { CallsScreen } from './calls-screen';
export { CallScreen } from './call-screen';
export { GroupCallScreen } from './group-call-screen';
