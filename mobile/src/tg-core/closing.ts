import type { TdClient } from './td-client';

/** Ends with the first of both; a failure of the task before that is the result. */
export async function closedOrAfter(task: Promise<unknown>, milliseconds: number): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const patience = new Promise<void>((resolve) => (timer = setTimeout(resolve, milliseconds)));
  try {
    await Promise.race([task, patience]);
  } finally {
    clearTimeout(timer);
  }
}

/** Closes the client; whether it did in time. Until then its database is open. */
export async function closeClient(client: TdClient, milliseconds: number): Promise<boolean> {
  if (!client.closed) {
    client.invoke({ '@type': 'close' }).catch(() => {});
    await closedOrAfter(client.whenClosed(), milliseconds);
  }
  return client.closed;
}

/**
 * Ends the sign-in at Telegram and then the client. Before its parameters a client refuses that, and offline it may never
 * end: then Telegram isn't told, and keeps the session. Without a request the client is leaving already.
 */
export async function leaveTelegram(
  client: TdClient,
  request: 'logOut' | 'destroy' | null,
  milliseconds: number,
): Promise<{ closed: boolean; told: boolean }> {
  if (client.closed) return { closed: true, told: false };
  const asked = request ? client.invoke({ '@type': request }) : Promise.resolve();
  const left = asked.then(
    () => client.whenClosed(),
    () => {},
  );
  await closedOrAfter(left, milliseconds);
  const told = client.closed;
  return { closed: await closeClient(client, milliseconds), told };
}
