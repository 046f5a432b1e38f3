import type { DesktopBridge } from '../../desktop/src/bridge';
import { newMessage, threadWith, type Account, type InstagramState } from '../../standins/instagram/state';
import type { App } from '../app';
import { connect, startShop } from '../shop';
import { type Bench, type Measured, median } from './bench';

declare const tessarine: DesktopBridge;

const RUNS = 9;
const FRAME_MS = 1000 / 60;
const MANY = Number(process.env.MANY ?? 5000);
const PAGE = 20;

type Shop = Awaited<ReturnType<typeof startShop>>;

/** Connected, with the account's own list on screen. Node 20 doesn't know `using` yet, and benches run as they are. */
const inShop = (name: string, prepare: (shop: Shop) => void, run: (shop: Shop) => Promise<Measured>): Bench => ({
  name,
  async run() {
    const shop = await startShop();
    try {
      prepare(shop);
      await connect(shop.app, shop.browser, 'annas.shop');
      await shop.app.page.keyboard.press('Escape');
      await shop.app.page.getByRole('tab', { name: /annas\.shop/ }).click();
      return await run(shop);
    } finally {
      await shop[Symbol.asyncDispose]();
    }
  },
});

const shopOf = ({ accounts }: InstagramState): Account => accounts.get('11')!;

function write({ instagram: { state }, site }: Shop, customer: number, text: string, ago = 0): void {
  const id = String(100_000 + customer);
  state.people.set(id, { id, username: `customer${customer}` });
  threadWith(state, shopOf(state), id).messages.push(newMessage(state, { from: id, created_at: site.now() - ago, text }));
}

/** Reads the account's list to its end, page by page. */
const readAll = (app: App): Promise<void> =>
  app.page.evaluate(
    async (last) => {
      const list = document.querySelector('[data-testid="chat-list"]')!;
      while (!list.textContent!.includes(last)) {
        list.scrollTop = list.scrollHeight;
        await new Promise(requestAnimationFrame);
      }
      list.scrollTop = 0;
    },
    `customer${MANY - 1}`,
  );

const refreshing = inShop(
  'Instagram: a refresh that changes 20 of 5,000 conversations',
  (shop) => {
    for (let customer = 0; customer < MANY; customer++) write(shop, customer, 'Hello', 1000 + customer);
  },
  async (shop) => {
    const { app, instagram } = shop;
    await readAll(app);
    console.error('all read', new Date().toISOString());
    const times: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      const text = `Round ${run}`;
      for (let customer = 1; customer < PAGE; customer++) write(shop, run * PAGE + customer, text);
      // From the answer to the frame that shows it.
      const painted = app.page.evaluate(async (wanted) => {
        const { request } = tessarine.instagram;
        let answered = 0;
        tessarine.instagram.request = async (given) => {
          const answer = await request(given);
          if (String(answer.body).includes(wanted)) answered ||= performance.now();
          return answer;
        };
        while (!document.querySelector('[data-testid="chat-list"]')!.textContent!.includes(wanted))
          await new Promise(requestAnimationFrame);
        tessarine.instagram.request = request;
        return performance.now() - answered;
      }, text);
      instagram.control.say(`customer${run * PAGE}`, 'annas.shop', { text });
      times.push(await painted);
      console.error(times.at(-1));
    }
    return { figure: median(times), limit: 2 * FRAME_MS, unit: 'ms' };
  },
);

export const benches: Bench[] = [refreshing];
