import { make } from '../records';
import { type World, emptyWorld } from '../world';

/** Who signs in: the whole demo, a second small account, or one without a chat. */
export type AccountName = 'marcus' | 'second' | 'empty';

export function accountWorld(name: AccountName, now: number): World {
  void now; void name;
  return emptyWorld(make('user', { id: 100, first_name: 'Marcus' }));
}
