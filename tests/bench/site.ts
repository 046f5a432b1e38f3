import { SiteClient } from '../../standins/site/client';
import { demoState } from '../../standins/site/demo';
import { passwordOf } from '../../standins/site/demo/people';
import { startSite } from '../../standins/site/server';
import { type Bench, medianOf } from './bench';

const REQUESTS = 200;

/** The demo server must never be the slow part of a test or of development. */
export const benches: Bench[] = [
  {
    name: 'site: start with the sealed demo',
    async run() {
      // The first call encrypts the demo data, unless an earlier run has cached them.
      await demoState();
      const figure = await medianOf(5, async () => (await startSite({ state: await demoState() })).close());
      return { figure, limit: 500, unit: 'ms' };
    },
  },
  {
    name: 'site: 200 requests beside a chat of 10,000 messages',
    async run() {
      const site = await startSite({ state: await demoState() });
      const marcus = new SiteClient(site.port, site.publicOrigin);
      await marcus.signIn('marcus', passwordOf('marcus'), () => site.control.code('marcus'));
      const { id, messages } = [...site.state.conversations.values()].find((chat) => chat.messages.length >= 10_000)!;
      const page = `/api/conversations/${id}/messages`;
      // For the oldest page and for the pictures, the server searches all rows.
      const paths = ['/api/conversations', page, `${page}?before=${messages[50]!.id}`, `${page}?kind=image`];
      const figure = await medianOf(5, async () => {
        for (let at = 0; at < REQUESTS; at += paths.length)
          for (const { status } of await Promise.all(paths.map(marcus.get))) if (status !== 200) throw new Error(`${status}`);
      });
      await site.close();
      return { figure, limit: 1000, unit: 'ms' };
    },
  },
];
