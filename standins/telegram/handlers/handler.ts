import type * as td from '../../../mobile/src/tg-core/td';
import type { Client } from '../client';
import type { Ask, Name } from '../requests';

export type Handler<K extends Name> = (client: Client, request: Ask<K>) => td.Results[K] | Promise<td.Results[K]>;
/** The handlers of one area, by the name of their request. */
export type Handlers = { readonly [K in Name]?: Handler<K> };
