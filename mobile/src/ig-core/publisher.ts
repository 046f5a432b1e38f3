import { IgError, IgNetworkError } from './errors';
import { GRAPH_VERSION, type GraphClient, graphError, type IgHttp, type Parameters, parseJson, UPLOAD_HOST } from './graph';
import type { IgTempMedia } from './temp-media';
import type { IdempotentRequests } from './idempotent-requests';

/** A file to publish. Pictures are converted only for the upload and videos stay a `Blob`: ten of them would not fit into memory. */
export type IgPublishItem = {
  /** Identifies the file: choosing the same file again gives the same name. */
  name: string;
} & ({ kind: 'image'; read(): Promise<Uint8Array<ArrayBuffer>> } | { kind: 'video'; file: Blob });

export type IgPublishRequest =
  | { kind: 'photo'; item: IgPublishItem; caption: string }
  | { kind: 'story'; item: IgPublishItem }
  | { kind: 'reel'; video: IgPublishItem; caption: string; shareToFeed: boolean }
  | { kind: 'carousel'; items: readonly IgPublishItem[]; caption: string };

export type IgPublishProgress = { step: 'uploading'; fraction: number } | { step: 'processing' } | { step: 'publishing' };

/** Instagram accepted the files but can't make a post of them. */
export class IgMediaRefusedError extends IgError {
  override name = 'IgMediaRefusedError';

  constructor(readonly reason: string) {
    super(`Instagram could not prepare the media (${reason}).`);
  }
}

export const STATUS_POLL_MS = 3000;
export const STATUS_TIMEOUT_MS = 300_000;
const MIN_CAROUSEL = 2;
export const MAX_CAROUSEL = 10;
/** Status codes of a container that can never be published. */
const UNUSABLE = ['ERROR', 'EXPIRED'];
/** Two requests with the same values in these fields stand for the same post. */
const IDENTIFYING_FIELDS = ['igId', 'kind', 'caption', 'shareToFeed', 'item', 'video', 'items', 'name'];

export interface PublisherDeps {
  graph: GraphClient;
  http: IgHttp;
  media: IgTempMedia;
  token(): Promise<string>;
  igId: string;
  idempotent: IdempotentRequests;
  sleep(ms: number): Promise<void>;
  now(): number;
}

interface ContainerStatus {
  status_code?: string;
  status?: string;
}

const textOf = (value: unknown): string => {
  if (typeof value !== 'string' || value === '') throw new IgError('Instagram gave no id.');
  return value;
};

/** Publishes posts. Each file becomes a "container", which Instagram processes. A processed container can be published once. */
export class OfficialPublisher {
  readonly #deps: PublisherDeps;

  constructor(deps: PublisherDeps) {
    this.#deps = deps;
  }

  async publish(request: IgPublishRequest, onProgress: (progress: IgPublishProgress) => void = () => {}): Promise<void> {
    const { graph, igId, media, idempotent } = this.#deps;
    if (request.kind === 'carousel' && (request.items.length < MIN_CAROUSEL || request.items.length > MAX_CAROUSEL))
      throw new IgError('A carousel takes 2 to 10 items.');
    const used: string[] = [];
    try {
      await idempotent.once<string>({
        name: JSON.stringify({ igId, ...request }, IDENTIFYING_FIELDS),
        begin: async () => {
          onProgress({ step: 'uploading', fraction: 0 });
          const container = await this.#prepare(request, used, (fraction) => onProgress({ step: 'uploading', fraction }));
          onProgress({ step: 'processing' });
          await this.#finished(container);
          return container;
        },
        look: async (container) => {
          const { status_code = '' } = await this.#status(container);
          if (status_code === 'PUBLISHED') return 'done';
          return UNUSABLE.includes(status_code) ? 'never' : 'not yet';
        },
        act: (container) => {
          onProgress({ step: 'publishing' });
          return graph.post(`/${igId}/media_publish`, { creation_id: container });
        },
      });
    } finally {
      // If this fails, the site deletes the files after a time limit.
      for (const id of used) await media.remove(id).catch(() => {});
    }
  }

  async #prepare(request: IgPublishRequest, used: string[], onFraction: (fraction: number) => void): Promise<string> {
    switch (request.kind) {
      case 'photo':
        return this.#container(request.item, { caption: request.caption }, used);
      case 'story':
        return this.#container(request.item, { media_type: 'STORIES' }, used);
      case 'reel': {
        const { video, caption, shareToFeed } = request;
        return this.#container(video, { media_type: 'REELS', caption, share_to_feed: shareToFeed }, used);
      }
      case 'carousel': {
        const children: string[] = [];
        for (const item of request.items) {
          const video = item.kind === 'video' ? { media_type: 'VIDEO' } : {};
          children.push(await this.#container(item, { ...video, is_carousel_item: true }, used));
          onFraction(children.length / request.items.length);
        }
        for (const child of children) await this.#finished(child);
        const parameters = { media_type: 'CAROUSEL', children: children.join(','), caption: request.caption };
        return this.#newContainer(parameters).then(({ id }) => id);
      }
    }
  }

  async #newContainer(parameters: Parameters): Promise<{ id: string; uri: string | null }> {
    const { id, uri } = await this.#deps.graph.post(`/${this.#deps.igId}/media`, parameters);
    return { id: textOf(id), uri: typeof uri === 'string' && uri !== '' ? uri : null };
  }

  async #container(item: IgPublishItem, parameters: Parameters, used: string[]): Promise<string> {
    const { http, media, token } = this.#deps;
    if (item.kind === 'image') {
      const { id, url } = await media.upload(await item.read(), 'image/jpeg');
      used.push(id);
      return (await this.#newContainer({ image_url: url, ...parameters })).id;
    }
    const { file } = item;
    // Reading one byte fails if the file was deleted or changed. During the upload the same error would look like a lost connection.
    await file.slice(0, 1).arrayBuffer();
    const { id, uri } = await this.#newContainer({ ...parameters, upload_type: 'resumable' });
    const headers = {
      Authorization: `OAuth ${await token()}`,
      offset: '0',
      file_size: String(file.size),
      'Content-Type': 'application/octet-stream',
    };
    const url = uri ?? `${UPLOAD_HOST}/ig-api-upload/${GRAPH_VERSION}/${id}`;
    const answer = await http.request({ method: 'POST', url, headers, body: file, responseType: 'text' }).catch(() => {
      throw new IgNetworkError();
    });
    if (answer.status < 200 || answer.status > 299) throw graphError(answer.status, parseJson(answer.body));
    return id;
  }

  /** Reads a container's status. This changes nothing, so it is repeated after a network error. */
  async #status(container: string): Promise<ContainerStatus> {
    const { graph, sleep, now } = this.#deps;
    for (const began = now(); ;) {
      try {
        return await graph.get(`/${container}`, { fields: 'status_code,status' });
      } catch (error) {
        if (!(error instanceof IgNetworkError) || now() - began > STATUS_TIMEOUT_MS) throw error;
      }
      await sleep(STATUS_POLL_MS);
    }
  }

  async #finished(container: string): Promise<void> {
    const { sleep, now } = this.#deps;
    for (const began = now(); ;) {
      const { status_code = '', status } = await this.#status(container);
      if (status_code === 'FINISHED' || status_code === 'PUBLISHED') return;
      if (UNUSABLE.includes(status_code)) throw new IgMediaRefusedError(status || status_code);
      if (now() - began > STATUS_TIMEOUT_MS) throw new IgError('Instagram is still processing the media. Try again later.');
      await sleep(STATUS_POLL_MS);
    }
  }
}
