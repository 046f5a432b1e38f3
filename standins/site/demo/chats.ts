import type { SceneName } from './scenes';

export interface TopicPlan {
  key: string;
  title: string;
  icon: string;
  by: string;
  pinned?: boolean;
  closed?: boolean;
  /** Messages of the months before. */
  past: number;
}

/** A chat as the demo's authors write it. */
export interface ChatPlan {
  key: string;
  /** Groups only. */
  title?: string;
  photo?: SceneName;
  /** Logins; the first one made the group. One alone keeps notes. */
  people: readonly string[];
  admins?: readonly string[];
  /** What fills the months before the script: small conversations of these kinds. */
  past?: { talk: readonly string[]; messages: number; days: number; only?: 'uk' } | undefined;
  topics?: readonly TopicPlan[];
  timer?: number;
  pinned?: readonly string[];
  muted?: readonly string[];
  archived?: readonly string[];
  /** What was said last: see `readScript`. */
  script: string;
}

/** What stands below a text with a link. */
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

/** One message before it is sealed. */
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
