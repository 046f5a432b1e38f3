import { callKey } from '../../mobile/src/calls/direct/keys';
import { type CallSignal, openSignal, sealSignal, type StoredSignal } from '../../mobile/src/calls/direct/signals';
import { type Echo, startEcho } from './colleague-echo';
import { type ColleagueClient, Refused } from './colleague-client';
import type { Id } from './state';
import type { ServerCall } from './wire';

export type Reception = 'accept' | 'decline' | 'ignore';

export interface CallEvent {
  what: string;
  call_id: Id;
}

interface Talk {
  call: ServerCall;
  key: Uint8Array;
  echo: Echo;
  after: number;
  /** Only one request for signals runs at a time, so that they are handled in order. */
  looking: Promise<void>;
}

/** The call has ended or was answered on another device. */
const gone = (failure: unknown): null => {
  if (failure instanceof Refused && failure.code === 'call_gone') return null;
  throw failure;
};

/** A colleague's phone: accepts or declines calls, and sends back the audio and video that it receives. */
export class ColleaguePhone {
  /** Decides what happens to an incoming call. */
  reception: () => Reception | Promise<Reception> = () => 'ignore';
  /** Changes all session descriptions, as an attacker who controls the site could. */
  alter: (sdp: string) => string = (sdp) => sdp;
  #talk: Promise<Talk> | null = null;
  /** The call made here. Calls from the person's other devices are ignored. */
  #placed: ServerCall | null = null;

  constructor(private readonly client: ColleagueClient) {}

  async take({ what, call_id }: CallEvent): Promise<void> {
    const path = `/api/calls/${call_id}`;
    if (what === 'ring') {
      const reception = await this.reception();
      if (reception === 'ignore') return;
      if (reception === 'decline') return void (await this.client.post(`${path}/end`));
      const taken = await this.client.post<{ call: ServerCall }>(`${path}/accept`).catch(gone);
      if (taken) this.#begin(taken.call);
    } else if (what === 'accepted' && this.#placed?.id === call_id) this.#begin(this.#placed);
    else if (what === 'ended') await this.#close(call_id);
    else if (what === 'signal') await this.#look(call_id);
  }

  /** Calls the other person of a direct chat. */
  async call(chat: Id, video = false): Promise<ServerCall> {
    const { call } = await this.client.post<{ call: ServerCall }>(`/api/conversations/${chat}/calls`, { video });
    return (this.#placed = call);
  }

  hangUp = (call: Pick<ServerCall, 'id'>): Promise<unknown> => this.client.post(`/api/calls/${call.id}/end`);

  #begin(call: ServerCall): void {
    const talk = this.#open(call);
    this.#talk = talk;
    void talk
      .then(() => this.#look(call.id))
      .catch((failure: Error) => console.error(`${this.client.user.login} cannot talk: ${failure.message}`));
  }

  async #open(call: ServerCall): Promise<Talk> {
    await this.client.detail(call.conversation_id);
    const key = await callKey(this.client.chatKey({ id: call.conversation_id, epoch: call.epoch }), call.id);
    const { id } = this.client.user;
    let sent = Promise.resolve();
    const send = (signal: CallSignal) => {
      const said = 'sdp' in signal ? { sdp: { ...signal.sdp, sdp: this.alter(signal.sdp.sdp) } } : signal;
      sent = sent.then(
        async () => void (await this.client.post(`/api/calls/${call.id}/signal`, await sealSignal(key, call.id, id, [said]))),
      );
      // The call may have ended.
      sent = sent.catch(() => {});
    };
    const echo = await startEcho(send);
    if (call.outgoing) await echo.offer();
    return { call, key, echo, after: 0, looking: Promise.resolve() };
  }

  async #look(call: Id): Promise<void> {
    const talk = await this.#talk;
    if (talk?.call.id !== call) return;
    await (talk.looking = talk.looking.then(() => this.#read(talk)));
  }

  async #read(talk: Talk): Promise<void> {
    const { call, key, echo } = talk;
    const path = `/api/calls/${call.id}/signals?after=${talk.after}`;
    const { signals } = await this.client.get<{ signals: StoredSignal[] }>(path);
    for (const stored of signals) {
      talk.after = stored.id;
      const batch = (await openSignal(key, call.id, call.peer.id!, stored)) as CallSignal[] | null;
      for (const signal of batch ?? [])
        await echo.take('sdp' in signal ? { sdp: { ...signal.sdp, sdp: this.alter(signal.sdp.sdp) } } : signal);
    }
  }

  async #close(id?: Id): Promise<void> {
    const talk = await this.#talk;
    if (!talk || (id !== undefined && talk.call.id !== id)) return;
    this.#talk = null;
    talk.key.fill(0);
    await talk.echo.close();
  }

  close = (): void => void this.#close().catch(() => {});
}
