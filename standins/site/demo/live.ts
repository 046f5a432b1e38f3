import { COLLEAGUE_AGENT } from '../client';
import { Colleague } from '../colleague';
import type { ReceivedMessage } from '../colleague-events';
import type { RunningSite } from '../server';
import { ANSWERS, moodOf } from './answers';
import { byLogin, passwordOf } from './people';

/** The people who answer while the demo runs. */
const PRESENT = ['olena', 'daniel', 'sofia', 'taras'];

/** Answers messages meant for one person: all in direct chats, and only mentions in groups. */
function answers(login: string, directChats: ReadonlySet<string>): (message: ReceivedMessage) => string | null {
  const { speaks } = byLogin(login);
  let turn = 0;
  return ({ conversation_id, payload }) => {
    if (!payload) return null;
    const text = 'text' in payload ? payload.text : 'caption' in payload ? (payload.caption ?? '') : '';
    if (!directChats.has(conversation_id) && !text.includes(`@${login}`)) return null;
    const language = /\p{Script=Cyrillic}/u.test(text) ? 'uk' : text ? 'en' : speaks;
    const fitting = ANSWERS[language][payload.t === 'image' ? 'picture' : moodOf(text)];
    return fitting[turn++ % fitting.length]!;
  };
}

/** Signs in some people of the demo, who then read, type and answer like other users. */
export async function startColleagues(site: RunningSite, code: (login: string) => string, pause = 2200): Promise<() => void> {
  const present: Colleague[] = [];
  // Whether a real user is signed in to this account. The script then neither reads nor answers.
  const atWindow = (id: number) =>
    [...site.state.sessions.values()].some(({ user, step, agent }) => user === id && step === 'signed_in' && agent !== COLLEAGUE_AGENT);
  // Scripts don't answer each other, because that would never end.
  const isScript = (sender: number | null) => present.some(({ id }) => id === sender && !atWindow(id));
  // Sign in one after another. Each sign-in derives a key, and the app that is starting needs the CPU more.
  for (const login of PRESENT) {
    const colleague = await Colleague.signIn({ ...site, login, password: passwordOf(login), code: () => code(login) });
    const chats = await colleague.client.chats();
    const reply = answers(login, new Set(chats.filter(({ type }) => type === 'direct').map(({ id }) => id)));
    colleague.answer(
      (message) => (isScript(message.sender_id) ? null : reply(message)),
      pause,
      () => atWindow(colleague.id),
    );
    colleague.phone.reception = async () => {
      await new Promise((done) => setTimeout(done, pause));
      return atWindow(colleague.id) ? 'ignore' : 'accept';
    };
    present.push(colleague);
  }
  return () => {
    for (const colleague of present) colleague.close();
  };
}
