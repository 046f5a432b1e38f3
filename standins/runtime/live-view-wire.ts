import type { MenuEntry } from './desk';

/** A dialog or menu that the viewer shows above the windows until it is answered. */
export interface Question {
  id: number;
  text: string;
  more?: string;
  buttons?: string[];
  menu?: MenuEntry[];
  /** Asks for a file path. This is its initial value. */
  path?: string;
  /** Whether files can be uploaded from the viewer's machine. */
  upload?: boolean;
}

export type ToViewer =
  | { type: 'panes'; panes: { id: number; x: number; y: number; width: number; height: number }[] }
  | { type: 'cursor'; cursor: string }
  | { type: 'copied'; text: string }
  | { type: 'ask'; question: Question }
  | { type: 'over'; id: number }
  | { type: 'notice'; id: number; title: string; body: string; url?: string };

export type FromViewer =
  | { type: 'drawn' }
  | { type: 'size'; width: number; height: number; ratio: number }
  | { type: 'focus'; focused: boolean }
  | { type: 'show' }
  | { type: 'mouse'; pane: number; event: Record<string, unknown> }
  | { type: 'key'; event: Record<string, unknown>; shortcut: string }
  | { type: 'text'; text: string }
  | { type: 'paste'; text: string }
  | { type: 'drop'; pane: number; x: number; y: number; files: string[] }
  | { type: 'answer'; id: number; answer: unknown };
