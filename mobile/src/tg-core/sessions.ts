import type * as td from './td';
import type { TdClient } from './td-client';

type Client = Pick<TdClient, 'invoke'>;

/** Returns the devices on which the account is signed in: this computer first, then the last active one. */
export async function listSessions(client: Client): Promise<readonly td.session[]> {
  const { sessions } = await client.invoke({ '@type': 'getActiveSessions' });
  return sessions.toSorted(
    (one, other) => Number(other.is_current) - Number(one.is_current) || other.last_active_date - one.last_active_date,
  );
}

export async function terminateSession(client: Client, id: string): Promise<void> {
  await client.invoke({ '@type': 'terminateSession', session_id: id });
}

export async function terminateOtherSessions(client: Client): Promise<void> {
  await client.invoke({ '@type': 'terminateAllOtherSessions' });
}
