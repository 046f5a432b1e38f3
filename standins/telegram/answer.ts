import type * as td from '../../mobile/src/tg-core/td';
import type { Client } from './client';
import { HANDLERS } from './handlers';
import type { Handler } from './handlers/handler';
import { Refusal } from './refusal';
import { checkRequest } from './requests';
import { passRules, record } from './switches';

const BEFORE_PARAMETERS = /^(getAuthorizationState|getOption|setTdlibParameters|destroy|close)$/;
const SIGNED_OUT =
  /Authentica|Authorization|Option$|^(setTdlibParameters|logOut|destroy|parseMarkdown|getInternalLinkType|getStorageStatisticsFast|setNetworkType)$/;

async function result(client: Client, request: object): Promise<object> {
  checkRequest(request);
  const type = request['@type'];
  if (!client.account && !BEFORE_PARAMETERS.test(type))
    throw new Refusal(400, 'Initialization parameters are needed: call setTdlibParameters first');
  if (!client.isReady && !SIGNED_OUT.test(type)) throw new Refusal(401, 'Unauthorized');
  await passRules(type);
  const handler = HANDLERS[type] as Handler<td.Request['@type']> | undefined;
  if (!handler) {
    console.error(`Not simulated: ${type}`);
    throw new Refusal(400, `Not simulated: ${type}`);
  }
  return handler(client, request as never);
}

/** Returns TDLib's answer to a request, or throws its error. Logs both for the tests. */
export async function answer(client: Client, request: object): Promise<object> {
  const said = request as { '@type': string };
  try {
    const answered = await result(client, request);
    record({ request: said, code: 0, message: '' });
    return answered;
  } catch (failure) {
    if (failure instanceof Refusal) {
      record({ request: said, code: failure.code, message: failure.message });
      if (failure.message.startsWith('Simulation: ')) console.error(failure.message);
    }
    throw failure;
  }
}
