import type { RunningInstagram } from './server';

const PAUSE = 5;
const GREETING_AFTER = 20;
const ANSWERS = {
  en: ['Thank you, that helps!', 'Great, see you then 👋', 'Good to know. And on Sundays?', 'Lovely, I will tell the others.'],
  uk: ['Дякую, це дуже допомогло!', 'Чудово, тоді до зустрічі 👋', 'Зрозуміло. А в неділю?'],
};

/** Makes customers answer the messages of connected accounts. One customer also writes first, soon after an account is connected. */
export function startCustomers({ state, control }: RunningInstagram, now: () => number): () => void {
  let turn = 0;
  const greeted = new Set<string>();
  const timer = setInterval(() => {
    const connected = new Set([...state.tokens.values()].map(({ account }) => account));
    for (const { id, username, threads } of state.accounts.values()) {
      if (!connected.has(id)) continue;
      for (const { people, messages } of threads) {
        const last = messages.at(-1);
        const [customer = ''] = people;
        if (last?.from !== id || last.created_at + PAUSE > now() || last.created_at + 60 < now()) continue;
        const answers = ANSWERS[/\p{Script=Cyrillic}/u.test(last.text) ? 'uk' : 'en'];
        control.say(state.people.get(customer)!.username, username, { text: answers[turn++ % answers.length]! });
      }
      if (greeted.has(id)) continue;
      greeted.add(id);
      const [first] = threads;
      const name = state.people.get(first?.people[0] ?? '')?.username;
      if (name) setTimeout(() => control.say(name, username, { text: 'Are you still there? 😊' }), GREETING_AFTER * 1000).unref();
    }
  }, 1000).unref();
  return () => clearInterval(timer);
}
