import { safeLink } from '../../core/link-targets';
import type { WebAppTheme } from './theme';

/** Telegram's limit for the data that a mini app sends. */
const MAX_DATA = 4096;
const MAX_BUTTONS = 3;
const TELEGRAM = 'https://t.me';

export interface PopupButton {
  id: string;
  text: string;
  type: string;
}
export interface Popup {
  title: string;
  message: string;
  buttons: readonly PopupButton[];
}
export interface MainButton {
  visible: boolean;
  text: string;
  active: boolean;
}

/** The functions that a mini app can call. */
export interface WebAppHost {
  openLink(url: string): void;
  openTelegramLink(url: string): void;
  close(): void;
  sendData(data: string): Promise<void>;
  /** Returns the id of the pressed button, or null. */
  popup(popup: Popup): Promise<string | null>;
  setMainButton(button: MainButton): void;
  setBackButton(visible: boolean): void;
  theme(): WebAppTheme;
  viewport(): { height: number; stable: boolean };
}

export interface WebAppReply {
  event: string;
  data: object;
}

type Members = Readonly<Record<string, unknown>>;
const membersOf = (value: unknown): Members => (typeof value === 'object' && value !== null ? (value as Members) : {});
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function popupOf({ title, message, buttons }: Members): Popup {
  const given = Array.isArray(buttons) ? buttons.slice(0, MAX_BUTTONS).map(membersOf) : [];
  return {
    title: textOf(title),
    message: textOf(message),
    buttons: given.map(({ id, text, type }) => ({ id: textOf(id), text: textOf(text), type: textOf(type) })),
  };
}

/** Handles an event from a mini app and returns the replies. Unknown events are ignored. */
export async function handleBridgeEvent(eventType: string, eventData: unknown, host: WebAppHost): Promise<WebAppReply[]> {
  const data = membersOf(eventData);
  switch (eventType) {
    case 'iframe_ready':
      return [
        ...(await handleBridgeEvent('web_app_request_theme', {}, host)),
        ...(await handleBridgeEvent('web_app_request_viewport', {}, host)),
      ];
    case 'web_app_request_theme':
      return [{ event: 'theme_changed', data: { theme_params: host.theme() } }];
    case 'web_app_request_viewport': {
      const { height, stable } = host.viewport();
      return [{ event: 'viewport_changed', data: { height, is_state_stable: stable, is_expanded: true } }];
    }
    case 'web_app_open_link': {
      const url = textOf(data.url);
      if (safeLink(url)) host.openLink(url);
      return [];
    }
    case 'web_app_open_tg_link': {
      const path = textOf(data.path_full);
      if (path.startsWith('/')) host.openTelegramLink(TELEGRAM + path);
      return [];
    }
    case 'web_app_close':
      host.close();
      return [];
    case 'web_app_data_send':
      await host.sendData(textOf(data.data).slice(0, MAX_DATA));
      return [];
    case 'web_app_setup_main_button':
      host.setMainButton({ visible: data.is_visible === true, text: textOf(data.text), active: data.is_active !== false });
      return [];
    case 'web_app_setup_back_button':
      host.setBackButton(data.is_visible === true);
      return [];
    case 'web_app_open_popup': {
      const pressed = await host.popup(popupOf(data));
      return [{ event: 'popup_closed', data: pressed === null ? {} : { button_id: pressed } }];
    }
    // Mini apps can't request payments, the phone number or the clipboard: answer as if the user had cancelled.
    case 'web_app_open_invoice':
      return [{ event: 'invoice_closed', data: { slug: textOf(data.slug), status: 'cancelled' } }];
    case 'web_app_request_phone':
      return [{ event: 'phone_requested', data: { status: 'cancelled' } }];
    case 'web_app_read_text_from_clipboard':
      return [{ event: 'clipboard_text_received', data: { req_id: textOf(data.req_id), data: null } }];
    default:
      return [];
  }
}
