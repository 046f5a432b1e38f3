import type { ApiClient } from '../../core/api-client';
import { ApiFailure } from '../../core/api-failure';
import type { desktopAudio } from '../../desktop/audio';
import type { CallDevices, CallMedia } from './devices';
import type { CallEngine, CallEngineOptions, LinkState } from './engine';
import { callKey } from './keys';
import type { StoredSignal } from './signals';
import type { CallState, CallStateEvent, ServerCall } from './state';

export interface ConnectorOptions {
  api: Pick<ApiClient, 'get' | 'post'>;
  /** Returns the chat key of one epoch, or null. The caller must not wipe it. */
  chatKey(conversationId: string, epoch: number): Promise<Uint8Array | null>;
  /** The signed-in user's id. */
  me(): number | null;
  /** Whether the user's key is open. */
  keyReady(): boolean;
  onKeyReady(action: () => void): () => void;
  engine(options: CallEngineOptions): CallEngine;
  media: Pick<CallMedia, 'remoteUrl'>;
  audio: Pick<typeof desktopAudio, 'remote'>;
  devices: CallDevices;
  state(): CallState;
  dispatch(event: CallStateEvent): void;
  /** Whether this is still the current call and hasn't ended. */
  isLive(call: ServerCall): boolean;
  /** Applies the call's record that the site sends with the signals. */
  apply(call: ServerCall): void;
  hangUp(failed: boolean): void;
  started(): void;
  connected(): void;
}

/** Whether the site has refused a batch for good, so that it must not be sent again. */
const isFinal = (failure: unknown) => failure instanceof ApiFailure && [404, 409, 422].includes(failure.status);

/** Connects an accepted call: waits until the user's key is open, derives the call's own key, and starts the engine. */
export class CallConnector {
  engine: CallEngine | null = null;
  /** The id of the call that is being connected. */
  #connecting: string | null = null;
  #stopWaiting = () => {};

  constructor(private readonly options: ConnectorOptions) {}

  async connect(call: ServerCall): Promise<void> {
    if (this.engine || this.#connecting === call.id) return;
    this.#connecting = call.id;
    const { isLive, hangUp } = this.options;
    try {
      await this.#waitForKey(call);
      const chatKey = isLive(call) && (await this.options.chatKey(call.conversation_id, call.epoch).catch(() => null));
      if (!isLive(call)) return;
      const me = this.options.me();
      const peer = call.peer.id;
      if (!chatKey || me === null || peer === null || peer === me) return hangUp(true);
      const key = await callKey(chatKey, call.id);
      const local = this.options.devices.stream;
      if (isLive(call) && local) this.#open(call, { key, me, peer, local });
      else key.fill(0);
    } catch {
      // The engine could not be created. Without it the call would stay silent, so hang up.
      if (isLive(call)) hangUp(true);
    } finally {
      if (this.#connecting === call.id) this.#connecting = null;
    }
  }

  async #waitForKey(call: ServerCall): Promise<void> {
    const { keyReady, onKeyReady, isLive, dispatch } = this.options;
    while (isLive(call) && !keyReady()) {
      dispatch({ type: 'waiting_for_key', on: true });
      await new Promise<void>((done) => {
        const stop = onKeyReady(() => this.#stopWaiting());
        this.#stopWaiting = () => {
          stop();
          done();
        };
      });
    }
    if (this.options.state().waitingForKey && isLive(call)) dispatch({ type: 'waiting_for_key', on: false });
  }

  #open(call: ServerCall, own: Pick<CallEngineOptions, 'key' | 'me' | 'peer' | 'local'>): void {
    const { api, media, audio, devices, state, dispatch, isLive, apply, started } = this.options;
    const path = `/api/calls/${encodeURIComponent(call.id)}`;
    const engine = this.options.engine({
      ...own,
      callId: call.id,
      caller: call.outgoing,
      iceServers: call.ice_servers,
      send: (sealed) =>
        api.post(`${path}/signal`, sealed).catch((failure: unknown) => {
          throw isFinal(failure) ? Object.assign(failure as ApiFailure, { final: true }) : failure;
        }),
      async fetch(after) {
        const answer = await api.get<{ call: ServerCall; signals: StoredSignal[] }>(`${path}/signals?after=${after}`);
        if (answer.call.state === 'ended') apply(answer.call);
        return answer.signals;
      },
      onState: (link) => isLive(call) && this.#follow(link),
      onRemote: (stream) => audio.remote(stream),
      onRemoteVideo(kind, stream) {
        if (kind) dispatch({ type: 'streams', remote: media.remoteUrl(stream) });
        dispatch({ type: 'remote_video', on: kind !== null, screen: kind === 'screen' });
      },
      onEmoji: (emoji) => dispatch({ type: 'emoji', emoji }),
    });
    this.engine = engine;
    engine.setMuted(state().muted);
    devices.showPicture();
    started();
    engine.pump().catch(() => {});
  }

  #follow(link: LinkState): void {
    const { state, dispatch, hangUp, connected } = this.options;
    if (link === 'failed') return hangUp(state().connectedAt === null);
    dispatch({ type: 'link', state: link, at: Date.now() });
    if (link === 'connected') connected();
  }

  close(): void {
    this.#stopWaiting();
    this.engine?.close();
    this.engine = null;
  }
}
