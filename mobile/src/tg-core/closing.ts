import type { TdClient } from './td-client';

/** Resolves when the task ends or the time is up. Fails if the task fails before. */
export async function closedOrAfter(task: Promise<unknown>, milliseconds: number): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const patience = new Promise<void>((resolve) => (timer = setTimeout(resolve, milliseconds)));
  try {
    await Promise.race([task, patience]);
  } finally {
    clearTimeout(timer);
  }
}

/** Closes the client. Resolves to false if it hasn't closed in time: then its database is still open. */
export async function closeClient(client: TdClient, milliseconds: number): Promise<boolean> {
  if (!client.closed) {
    client.invoke({ '@type': 'close' }).catch(() => {});
    await closedOrAfter(client.whenClosed(), milliseconds);
  }
  return client.closed;
}

/**
 * Signs out at Telegram and closes the client. `request` is null if the client is signing out already. `told` is false if Telegram keeps
 * the session: a client without parameters can't sign out, and an offline one may never finish.
 */
export async function signOutAndClose(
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
