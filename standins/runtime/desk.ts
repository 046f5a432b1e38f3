// The simulated desktop: what the system would show the user or ask them, and the messages by which tests read and control it.

export interface MenuEntry {
  label: string;
  role?: string;
  type?: string;
  enabled?: boolean;
  checked?: boolean;
  accelerator?: string;
  submenu?: MenuEntry[];
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowView {
  id: number;
  title: string;
  visible: boolean;
  focused: boolean;
  minimized: boolean;
  maximized: boolean;
  fullScreen: boolean;
  alwaysOnTop: boolean;
  flashing: boolean;
  protectedFromCapture: boolean;
  bounds: Bounds;
  /** The number of pages that the window has loaded. */
  loads: number;
  /** The taskbar overlay's description; empty for none. */
  overlay: string;
  /** The progress bar on the taskbar or dock icon, from 0 to 1; -1 for none. */
  progress: number;
  titleBarOverlay: unknown;
}

export interface Desk {
  windows: WindowView[];
  menu: MenuEntry[];
  tray: { toolTip: string; image: string; menu: MenuEntry[] } | null;
  /** The dock's badge, or the badge count as text; empty for none. */
  badge: string;
  clipboard: string;
  startsAtLogin: boolean;
  /** The URL schemes that the app has registered for. */
  linkSchemes: string[];
  /** The id by which Windows groups the app's notifications and taskbar buttons. */
  appId: string;
}

/** What the app asks of the system, by kind. Some requests, such as dialogs, wait for an answer from the test. */
export interface Acts {
  notice: { title: string; body: string; silent: boolean };
  messageBox: { message: string; detail: string; buttons: string[]; type: string };
  openDialog: { defaultPath: string; multiple: boolean; extensions: string[] };
  saveDialog: { defaultPath: string };
  popup: { menu: MenuEntry[] };
  touchId: { reason: string };
  mediaAccess: { kind: string };
  openExternal: { url: string };
  openPath: { path: string };
}

export type ActKind = keyof Acts;

/** Messages from the simulated Electron to the test. */
export type Report =
  | { type: 'started'; devtools: number }
  | { type: 'process'; pid: number; service?: string | undefined }
  | { type: 'echo'; id: number }
  | { type: 'desk'; change: Partial<Desk> }
  | { type: 'act'; kind: ActKind; detail: Acts[ActKind]; id: number }
  | { type: 'gone'; id: number };

/** Messages from the test to the simulated Electron. */
export type Order =
  | { type: 'go' }
  | { type: 'echo'; id: number }
  | { type: 'answer'; id: number; answer: unknown }
  | { type: 'quit' }
  | { type: 'emit'; on: 'app' | 'powerMonitor'; event: string; args: unknown[] }
  | { type: 'menu'; of: 'application' | 'tray'; path: string[] }
  | { type: 'tray'; event: string }
  | {
      type: 'window';
      id: number;
      act: 'close' | 'minimize' | 'restore' | 'focus' | 'blur' | 'show' | 'maximize' | 'fullScreen' | 'endSession';
    }
  | { type: 'bounds'; id: number; bounds: Partial<Bounds> }
  | { type: 'grant'; media: Record<string, string> };
