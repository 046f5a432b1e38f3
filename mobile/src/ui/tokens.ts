// The design tokens: colours, sizes and durations. Views take colours from `useTheme`, never from here.

export const palettes = {
  light: {
    bg: '#EEF2F5',
    panel: '#FFFFFF',
    /** The second surface: text fields, search boxes, hovered header buttons. */
    panel2: '#F6F8FA',
    text: '#111820',
    muted: '#5F6872',
    line: '#D9DEE5',
    /** Strokes: check marks, focus rings, quote bars. Too light for text: that is `accentText`. */
    accent: '#3390EC',
    selected: '#2675C8',
    hover: '#EEF5FB',
    bubbleIn: '#FFFFFF',
    bubbleOut: '#EEFFDE',
    wallpaper: '#DFE9ED',
    wallpaperDot: 'rgba(82,119,148,0.08)',
    online: '#4FAE4E',
    danger: '#C62828',
    accentText: '#1F6FC5',
    accentFill: '#2675C8',
    /** For text on `accentFill`, `selected`, `dangerFill` and avatar gradients. */
    onAccent: '#FFFFFF',
    dangerFill: '#D32F2F',
    onlineText: '#2E7D32',
    metaOut: '#5F6872',
    badgeMuted: '#5F6872',
    onBadgeMuted: '#FFFFFF',
    scrim: 'rgba(10,18,26,0.48)',
    shadow: 'rgba(0,0,0,0.08)',
    titleBar: '#E4E9EE',
    titleBarText: '#4A535C',
    sourceMark: '#0F1720',
    accentTint: 'rgba(51,144,236,0.10)',
    accentTintStrong: 'rgba(51,144,236,0.18)',
    accentLine: 'rgba(51,144,236,0.45)',
    dateChip: 'rgba(255,255,255,0.88)',
  },
  dark: {
    bg: '#0C1116',
    panel: '#181C1F',
    panel2: '#202529',
    text: '#F5F7F9',
    muted: '#9AA4AD',
    line: '#30363B',
    accent: '#4EA4F6',
    selected: '#2B78C6',
    hover: '#232B31',
    bubbleIn: '#212121',
    bubbleOut: '#2B5278',
    wallpaper: '#0F171D',
    wallpaperDot: 'rgba(118,155,184,0.08)',
    online: '#5CC85A',
    danger: '#FF595A',
    accentText: '#8FCBFF',
    accentFill: '#2B78C6',
    onAccent: '#FFFFFF',
    dangerFill: '#CC3333',
    onlineText: '#5CC85A',
    metaOut: '#B8D0E6',
    badgeMuted: '#4A535C',
    onBadgeMuted: '#FFFFFF',
    scrim: 'rgba(0,0,0,0.62)',
    shadow: 'rgba(0,0,0,0.08)',
    titleBar: '#222A2F',
    titleBarText: '#CBD2D8',
    sourceMark: '#0F1720',
    accentTint: 'rgba(78,164,246,0.10)',
    accentTintStrong: 'rgba(78,164,246,0.18)',
    accentLine: 'rgba(78,164,246,0.45)',
    dateChip: 'rgba(24,28,31,0.88)',
  },
};

export type ColorScheme = keyof typeof palettes;
export type ColorKey = keyof typeof palettes.light;

/** Media and call screens are dark whatever the theme. */
export const MEDIA = {
  background: '#000000',
  card: '#11181F',
  cardLine: '#33424E',
  overlay: 'rgba(2,8,14,0.68)',
  surface: '#1C2230',
  text: '#FFFFFF',
  textSecondary: '#9FB0BD',
  control: '#26323C',
  controlGlass: 'rgba(255,255,255,0.18)',
  controlOn: '#FFFFFF',
  onControlOn: '#000000',
  hangUp: '#E34C4C',
  danger: '#E34C4C',
  speaking: '#4EA4F6',
  link: '#8FCBFF',
  scrim: 'rgba(0,0,0,0.6)',
  shadow: '#000000',
  qr: '#FFFFFF',
} as const;

export const FONT_STACK = "-apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, Arial, sans-serif";

/** Font sizes in px; `messageLine` is the line height of message text. */
export const TYPE = {
  message: 15,
  messageLine: 20,
  name: 15,
  preview: 13,
  meta: 11,
  small: 12,
  section: 11,
  header: 15,
  sheetTitle: 18,
  title: 16,
} as const;

/** Corner radii in px. */
export const RADIUS = { bubble: 12, composer: 16, card: 16, control: 10, search: 11, chip: 15, source: 10, sheet: 22 } as const;

export const ICON_SIZE = { header: 20, list: 18 } as const;

/** The window's layout in px: the frame, the rows and the screens are built to these. */
export const SIZE = {
  titleBar: 38,
  /** The width of the system's window buttons in the title bar: at the left on a Mac, at the right on Windows. */
  systemButtons: { mac: 78, windows: 140 },
  sidebar: { min: 280, max: 320, rail: 72, railBelow: 900 },
  panel: { width: 360, besideFrom: 1200 },
  sourceButton: 36,
  search: 38,
  folderChip: 30,
  sourceChip: 34,
  rowDesktop: 66,
  rowPhone: 72,
  avatarDesktop: 48,
  avatarPhone: 52,
  markDesktop: 18,
  markPhone: 19,
  me: 58,
  meAvatar: 38,
  header: 56,
  headerAvatar: 38,
  phoneTop: 52,
  tabBar: 62,
  column: 760,
  composerMax: 780,
  send: 40,
  settings: { width: 720, height: 600, nav: 220 },
  callCard: 460,
  callAvatar: 96,
  callButton: 54,
  authCard: 420,
  profileAvatar: 74,
  dot: 17,
  bubble: 480,
} as const;

export const BUBBLE_MAX_WIDTH = `min(72%, ${SIZE.bubble}px)`;
/** The largest width of a picture or video in a bubble. The window's frame sets the variable to what fits into the pane. */
export const MEDIA_MAX_WIDTH = `var(--media-max-width, ${SIZE.bubble - 58}px)`;

/** Durations in ms; `motionMs` turns them off for people who asked the system for less motion. */
export const MOTION = { hover: 150, popover: 150, panel: 200, sheet: 250 } as const;
