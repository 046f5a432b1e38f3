import { type Content, type Row, newRow } from './chats';
import type { Random } from './random';
import type { SceneName } from './scenes';

export interface Script {
  rows: Row[];
  pinned: Row[];
  /** By login: the first unread message of each topic that has one. */
  unread: Map<string, Row[]>;
}

const startOfDay = (now: number): number => now - (now % 86_400);

/** "2d 09:10" is a time of day in UTC; "5h" and "20m" count back from now. */
function timeOf(text: string, now: number): number {
  const [, count, unit, hours, minutes] = /^(\d+)([dhm])(?: (\d\d):(\d\d))?$/.exec(text) ?? [];
  if (!count) throw new Error(`No time: ${text}`);
  if (unit === 'd') return startOfDay(now) - Number(count) * 86_400 + Number(hours) * 3600 + Number(minutes) * 60;
  return now - Number(count) * (unit === 'h' ? 3600 : 60);
}

const albumId = (random: Random) => Array.from({ length: 16 }, () => random.between(0, 15).toString(16)).join('');

/** Parses the content of a message. An album becomes several messages. */
function contentsOf(text: string, random: Random): Content[] {
  const [, kind, given = '', rest = ''] =
    /^\[(photo|album|file|voice|round|poll|call|was:|quote|from|link|secret|deleted)\s*([^\]]*)\]\s*([^]*)$/.exec(text) ?? [];
  const words = given.split(' ');
  switch (kind) {
    case 'photo':
      return [{ kind, scene: words[0] as SceneName, seed: Number(words[1]), caption: rest }];
    case 'album': {
      const id = albumId(random);
      return words.map((word, i) => {
        const [scene, seed] = word.split(':');
        return {
          kind: 'photo',
          scene: scene as SceneName,
          seed: Number(seed),
          caption: i === 0 ? rest : '',
          album: { id, i, n: words.length },
        };
      });
    }
    case 'file':
      return [{ kind, name: given, caption: rest }];
    case 'voice':
      return [{ kind, seconds: Number(given) }];
    case 'poll': {
      const [question = '', ...options] = rest.split('|').map((part) => part.trim());
      return [{ kind, question, options, multiple: given === 'multiple' }];
    }
    case 'call': {
      const seconds = Number(words.at(-1)) || 0;
      return [{ kind, outcome: seconds ? 'answered' : 'missed', seconds, video: words[0] === 'video' }];
    }
    case 'was:':
      return [{ kind: 'text', text: rest, was: given }];
    case 'quote':
      return [{ kind: 'text', text: rest, quote: given }];
    case 'from':
      return [{ kind: 'text', text: rest, author: given }];
    case 'link': {
      const [title = '', description = '', site = '', scene = ''] = given.split('|').map((part) => part.trim());
      return [{ kind: 'text', text: rest, preview: { title, description, site, scene: scene as SceneName } }];
    }
    case 'secret':
      return [{ kind, password: given, text: rest }];
    case 'round':
    case 'deleted':
      return [{ kind }];
    default:
      return [{ kind: 'text', text }];
  }
}

const searchable = ({ content }: Row): string =>
  ('text' in content ? content.text : 'caption' in content ? content.caption : '').toLowerCase();

/**
 * Parses the script of a chat's newest messages. A text may have several lines:
 *
 *     @ 1d 10:02                         the time of the next message; `@ 20m` counts back from now
 *     # topic KEY                        the topic of the next messages
 *     # unread LOGIN …                   these people have not read the next message and later ones
 *     anna: Hello
 *     anna: [photo harbour 3] A caption  also [file plan.pdf], [voice 8] …: see `contentsOf`
 *     # pin                              pins the message above
 *     ben ^hello: Good morning           a reply to the last message with this word; `>hello` replies in its thread
 *     eve: Yes! {👍 anna ben; ❤️ anna}    with reactions
 */
export function readScript(script: string, now: number, random: Random): Script {
  const rows: Row[] = [];
  const pinned: Row[] = [];
  const unread = new Map<string, Row[]>();
  let waiting: string[] = [];
  let at = 0;
  let topic: string | undefined;

  const said = (word: string): Row => {
    const found = rows.findLast((row) => !row.thread && searchable(row).includes(word.toLowerCase()));
    if (!found) throw new Error(`Nobody said "${word}".`);
    return found;
  };

  const add = (from: string, mark: string, line: string): void => {
    const [, body = '', braces = ''] = /^([^]*?)(?:\s*\{([^}]*)\})?$/.exec(line) ?? [];
    const marks = braces
      .split(';')
      .map((part) => part.trim().split(' '))
      .filter(([name]) => name);
    for (const content of contentsOf(body, random)) {
      const row = newRow({ at, from, content, topic });
      if (mark.startsWith('^')) row.replyTo = said(mark.slice(1));
      if (mark.startsWith('>')) row.thread = said(mark.slice(1));
      if (content.kind === 'poll')
        for (const [option, ...logins] of marks)
          for (const login of logins) row.votes.set(login, [...(row.votes.get(login) ?? []), Number(option)]);
      else row.reactions = marks.map(([emoji = '', ...logins]) => [emoji, logins]);
      rows.push(row);
      for (const login of waiting) unread.set(login, [...(unread.get(login) ?? []), row]);
      waiting = [];
      at = Math.min(now - 5, at + 12 + Math.round(body.length / 4) + random.between(0, 30));
    }
  };

  for (const line of script.trim().split(/\n(?=@ |# |\w+(?: [\^>][^:\s]+)?: |\w+: ?\[)/)) {
    const [, order, given = ''] = /^([@#]) (.*)$/.exec(line) ?? [];
    const [word, ...names] = given.split(' ');
    const [, from = '', mark = '', text = ''] = /^(\w+)(?: ([\^>][^:\s]+))?: ?([^]*)$/.exec(line) ?? [];
    if (order === '@') at = Math.max(at, timeOf(given, now));
    else if (word === 'pin') pinned.push(rows.at(-1)!);
    else if (word === 'topic') topic = names[0] === 'general' ? undefined : names[0];
    else if (word === 'unread') waiting = names;
    else if (from) add(from, mark, text);
    else throw new Error(`Not understood: ${line}`);
  }
  return { rows, pinned, unread };
}
