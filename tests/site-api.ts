import { ApiFailure } from '../mobile/src/core/api-failure';
import type { SiteClient } from '../standins/site/client';

/** Wraps a signed-in client in the interface that the page's services expect. A failed request throws an `ApiFailure`. */
export function apiOf(client: SiteClient) {
  const answer = async <T>(sent: ReturnType<SiteClient['get']>): Promise<T> => {
    const { status, body } = await sent.catch(() => {
      throw new ApiFailure(0, 'network');
    });
    if (status >= 400) throw new ApiFailure(status, body.error, body);
    return body as T;
  };
  return {
    get: <T>(path: string) => answer<T>(client.get(path)),
    post: <T>(path: string, body: object = {}) => answer<T>(client.post(path, body)),
  };
}
