/** Calls with a result. */
export const INVOKE = [
  'api:request',
  'files:roots',
  'files:read',
  'files:stat',
  'files:list',
  'files:write',
  'files:remove',
  'files:removeDirectory',
  'files:clearOpened',
  'files:pick',
  'files:saveAs',
  'files:openWithSystem',
  'store:get',
  'store:set',
  'store:remove',
  'biometric:available',
  'telegram:config',
  'instagram:piece',
  'instagram:request',
  'ui:dialog',
] as const;

/** Calls without a result. */
export const SEND = [
  'telegram:requestPort',
  'notify:show',
  'notify:dismiss',
  'notify:dismissAll',
  'ui:setUnread',
  'ui:setLocale',
  'ui:ringing',
  'ui:sharing',
  'ui:focus',
  'ui:setTitleBarTheme',
  'frames:forget',
  'clipboard:copyForAMinute',
  'page:left',
  'page:unsent',
] as const;

/** The one synchronous call, made before the page's own scripts run. */
export const INFO = 'bridge:info';

/** Events that the shell sends to the page. */
export const EVENTS = [
  'api:progress',
  'telegram:port',
  'telegram:lost',
  'notify:click',
  'pill-action',
  'locked',
  'open-settings',
  'window-shown',
  'leaving',
  'ask-unsent',
  'escape',
  'escape-again',
] as const;

export const CHANNELS = [...INVOKE, ...SEND] as const;

export type InvokeChannel = (typeof INVOKE)[number];
export type SendChannel = (typeof SEND)[number];
export type EventChannel = (typeof EVENTS)[number];
