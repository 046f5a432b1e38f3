import type { IgSession } from './accounts';
import { IgAuthError } from './errors';
import type { IgPublishProgress, IgPublishRequest } from './publisher';

/** Publishes for an open account, whose store knows of it meanwhile: nothing else tells that a post is on its way. */
export async function publishPost(
  { backend, store }: Pick<IgSession, 'backend' | 'store'>,
  request: IgPublishRequest,
  onProgress: (progress: IgPublishProgress) => void,
): Promise<void> {
  store.posting++;
  try {
    await backend.publish(request, onProgress);
  } catch (failure) {
    if (failure instanceof IgAuthError) store.state.set('reconnect');
    throw failure;
  } finally {
    store.posting--;
  }
}
