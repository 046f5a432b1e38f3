/*
 * Lists the steps that lead to each screen with a call. Incoming calls are made up with rules and
 * an event of the simulated server, while group calls are started by clicking in the chat. Each
 * list ends with something that must be visible, so that the screenshot is not taken too early.
 */
import { t } from '../../mobile/src/i18n';
import { addFakeParticipants } from '../fake-participants';
import { chat, chats, MARCUS, openChat, press, shown, type Screen, type Step } from './steps';

/**
 * The server's answer about the incoming call. The ring event carries only its id, and the caller
 * and the video flag come from here.
 */
const call = {
  id: '01kdcq000000000000000000ca',
  conversation_id: '01kdcq000000000000000000ch',
  epoch: 1,
  state: 'ringing',
  outcome: null,
  outgoing: false,
  video: true,
  peer: { id: 2, name: 'Олена Коваленко' },
  ice_servers: [],
};
const inChat = [...chats, openChat('Daniel Okafor')];
/** Lets a call ring until the screenshot is taken. */
const ring: Step = async (_app, site) => {
  // The rules come before the event, because the app can ask for the call as soon as it hears the
  // ring. Accepting gives the same call with the state "active".
  site.rule({ path: '/accept$', status: 200, body: { call: { ...call, state: 'active' } }, times: 0 });
  site.rule({ path: '/api/calls/', status: 200, body: { call }, times: 0 });
  site.event(MARCUS, 'call', { what: 'ring', call_id: call.id });
};

/**
 * Screens with "video" are drawn one at a time, after all others. In "call-group-joining" the
 * request to join is held and not released by these steps, so the app stays at "connecting".
 */
export const callScreens: Record<string, Screen> = {
  'call-outgoing': { steps: [...inChat, press('call_audio'), shown('call_calling')] },
  'call-incoming': { steps: [...inChat, ring, shown('call_incoming_video')] },
  'call-list': { steps: [...chats, press('shell_open_calls'), shown('shell_me_online')] },
  'call-group': {
    video: true,
    steps: [
      ...chat,
      press('group_call_start'),
      press('call_camera_on'),
      press('call_hand_raise'),
      ({ page }) => page.locator('video').waitFor(),
    ],
  },
  'call-group-five': {
    // The added people also appear in all later calls of the page.
    alone: true,
    steps: [
      ...chat,
      ({ page }) =>
        addFakeParticipants(page, ['Олена Коваленко', 'Daniel Okafor', 'Wolfeschlegelsteinhausenbergerdorff-Wellington', 'Mira']),
      press('group_call_start'),
      press('call_hand_raise'),
      ({ page }) => page.getByTestId('group-call').getByText('Mira').waitFor(),
    ],
  },
  'call-group-joining': {
    steps: [
      ...chat,
      async (_app, site) => void site.rule({ method: 'POST', path: '/group-call$', hold: 'join' }),
      press('group_call_start'),
      shown('call_connecting'),
    ],
  },
  'call-group-elsewhere': {
    steps: [
      ...chat,
      press('group_call_start'),
      ({ page }) => page.getByTestId('group-call').waitFor(),
      openChat('Daniel Okafor'),
      ({ page }) => page.getByTestId('call-elsewhere').first().waitFor(),
    ],
  },
  'call-group-locked': {
    video: true,
    steps: [
      ...chat,
      press('group_call_start'),
      press('call_camera_on'),
      ({ page }) => page.locator('video').waitFor(),
      async (app) => app.lockScreen(),
      shown('unlock_title'),
    ],
  },
  'call-locked': {
    steps: [
      ...inChat,
      ring,
      shown('call_incoming_video'),
      async (app) => app.lockScreen(),
      ({ page }) => page.getByRole('button', { name: t('unlock_button'), exact: true }).waitFor(),
      press('call_accept'),
      shown('call_unlock_first'),
    ],
  },
};
