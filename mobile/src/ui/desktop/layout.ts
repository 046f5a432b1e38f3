import { SIZE } from '../tokens';
import { useStore } from '../use-store';
import { shell } from './shell-store';

const { sidebar, panel, column, bubble } = SIZE;
/** The sidebar shrinks to its smallest width before the pane gets narrower than this. */
const PANE_MIN = 520;

export interface ShellLayout {
  rail: boolean;
  /** The sidebar column's width. */
  sidebar: number;
  /** Whether the right panel is beside the pane, not over it. */
  panelBeside: boolean;
}

export function shellLayout(width: number, panelShown: boolean): ShellLayout {
  if (width < sidebar.railBelow) return { rail: true, sidebar: sidebar.rail, panelBeside: false };
  const panelBeside = width >= panel.besideFrom;
  const free = width - PANE_MIN - (panelBeside && panelShown ? panel.width : 0);
  return { rail: false, sidebar: Math.min(Math.max(free, sidebar.min), sidebar.max), panelBeside };
}

/** Whether the panel is visible. It may be open but hidden, by a screen of the pane or a call. */
export function isPanelVisible(): boolean {
  const { panel: route, aside } = shell.get();
  return route !== null && (aside === null || shellLayout(innerWidth, true).panelBeside);
}

/** Whether the panel covers the whole pane. */
export const panelFillsPane = (width: number): boolean => width - sidebar.rail <= panel.width;

/** The largest width of a picture or video in a message: what the bubble leaves beside its padding and the avatar. */
export function mediaMaxWidth(width: number, panelShown: boolean): number {
  const layout = shellLayout(width, panelShown);
  const pane = width - layout.sidebar - (layout.panelBeside && panelShown ? panel.width : 0);
  const widest = Math.min(0.72 * (Math.min(column, pane) - 36), bubble);
  return Math.max(120, Math.floor(widest - 20 - 38));
}

const panelShown = (state: { panel: unknown }) => state.panel !== null;
export const usePanelShown = (): boolean => useStore(shell, panelShown);
