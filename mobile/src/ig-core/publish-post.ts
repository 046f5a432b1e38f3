import type { IgSession } from './accounts';
import { IgAuthError } from './errors';
import type { IgPublishProgress, IgPublishRequest } from './publisher';

/** Publishes a post. The store counts it meanwhile, so that the user is warned before an update restarts the app. */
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
