import type { SceneName } from './scenes';

export interface TopicPlan {
  key: string;
  title: string;
  icon: string;
  by: string;
  pinned?: boolean;
  closed?: boolean;
  /** The number of generated older messages. */
  past: number;
}

/** The description of a demo chat, from which its messages are made. */
export interface ChatPlan {
  key: string;
  /** Groups only. */
  title?: string;
  photo?: SceneName;
  /** Logins. The first one is the owner of a group. A chat of one person is their saved messages. */
  people: readonly string[];
  admins?: readonly string[];
  /** Older messages, generated from small conversations of these kinds. */
  past?: { talk: readonly string[]; messages: number; days: number; only?: 'uk' } | undefined;
  topics?: readonly TopicPlan[];
  timer?: number;
  pinned?: readonly string[];
  muted?: readonly string[];
  archived?: readonly string[];
  /** The newest messages, in the format of `readScript`. */
  script: string;
}

/** The link preview below a message. */
export interface PreviewPlan {
  title: string;
  description: string;
  site: string;
  scene: SceneName;
}

export type Content =
  | { kind: 'text'; text: string; was?: string; quote?: string; author?: string; preview?: PreviewPlan }
  | { kind: 'photo'; scene: SceneName; seed: number; caption: string; album?: { id: string; i: number; n: number } }
  | { kind: 'file'; name: string; caption: string }
  | { kind: 'voice'; seconds: number }
  | { kind: 'round' }
  | { kind: 'poll'; question: string; options: string[]; multiple: boolean }
  | { kind: 'call'; outcome: 'answered' | 'missed'; seconds: number; video: boolean }
  | { kind: 'secret'; text: string; password: string }
  | { kind: 'update' }
  | { kind: 'deleted' };

/** A message before it is encrypted. */
export interface Row {
  /** In seconds since 1970. */
  at: number;
  /** Null for rows that the site writes. */
  from: string | null;
  content: Content;
  topic?: string | undefined;
  replyTo?: Row | undefined;
  thread?: Row | undefined;
  reactions: [emoji: string, logins: string[]][];
  votes: Map<string, number[]>;
}

export const newRow = (row: Pick<Row, 'at' | 'from' | 'content'> & Partial<Row>): Row => ({ reactions: [], votes: new Map(), ...row });
