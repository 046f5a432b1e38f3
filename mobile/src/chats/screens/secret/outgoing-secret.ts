import { services } from '../../../core/services';
import { createStore, type Store } from '../../../core/store';
import { nav } from '../../../ui/nav';
import type { Conversation } from '../../conversation/conversation';
import type { ConversationDetail } from '../../messages/records';
import { type SecretContent, type SecretFile, sendSecret } from '../../secrets/send-secret';
import { SelfSealedBox } from '../../outbox/self-sealed-box';
import { withUserKey } from './parts';

/** The values of the form, except the file. */
export interface SecretDraft {
  mode: SecretContent['kind'];
  text: string;
  note: string;
  password: string;
  ttl: number;
}

export type SendState =
  | { step: 'editing'; failure?: unknown }
  | { step: 'sending'; progress?: { done: number; total: number } }
  | { step: 'sent' };

const NO_FILE = { uri: '', name: '', type: '' };

const selfSealedBox = () => new SelfSealedBox(() => services().session.unlockedKey());

/** The secret that was last sent or tried, until the user leaves its screen. */
let activeSecret: OutgoingSecret | null = null;

/**
 * A one-time secret, from its form until the user has seen the result. Locking the app closes the screen at once, while the copies are
 * still being sent. The password may be written down nowhere else, so the form is kept, encrypted with the user's own key. Only an unlock
 * can open it again.
 */
export class OutgoingSecret {
  readonly state: Store<SendState> = createStore<SendState>({ step: 'editing' });
  #kept: { owner: number; topic: string | null; sealed: Uint8Array } | null = null;

  private constructor(readonly chat: string) {}

  static of(chat: string): OutgoingSecret {
    return activeSecret?.chat === chat && activeSecret.interrupted ? activeSecret : new OutgoingSecret(chat);
  }

  /** Opens the screen again that was closed when the app was locked. */
  static reopen(): void {
    if (!activeSecret?.interrupted) return;
    nav.openChat({ kind: 'tsn', id: activeSecret.chat, topic: activeSecret.#kept!.topic });
    nav.navigate('SecretCompose', { id: activeSecret.chat });
  }

  /** Whether a form was kept for the user who is signed in now. */
  get interrupted(): boolean {
    return this.#kept !== null && this.#kept.owner === services().session.user()?.id;
  }

  /** The form as it was last sent. */
  draft(): Promise<SecretDraft> {
    return selfSealedBox().openValue<SecretDraft>(this.#kept!.sealed);
  }

  /** Never rejects: `state` holds the result. Does nothing while a send is running. */
  async send(conversation: Conversation, detail: ConversationDetail, draft: SecretDraft, file: SecretFile | null, onFileSent: () => void) {
    if (this.state.get().step !== 'editing') return;
    this.state.set({ step: 'sending' });
    const { mode, text, note, password, ttl } = draft;
    const content: SecretContent = mode === 'file' ? { kind: 'file', file: file ?? NO_FILE, note } : { kind: 'text', text };
    const report = (done: number, total: number) => this.state.set({ step: 'sending', progress: { done, total } });
    const { api, files } = services();
    try {
      // Copy only the public key: sending needs no more, and a copy of the secret key must not outlive a lock.
      const sender = await withUserKey(async ({ userId, publicKey }) => ({ userId, publicKey }));
      const sealed = await selfSealedBox().closeValue(draft);
      this.#kept = { owner: sender.userId, topic: conversation.topic, sealed };
      // oxlint-disable-next-line typescript/no-this-alias -- The secret must outlive its screen.
      activeSecret = this;
      await sendSecret({ api: api.forThisLogin(), files }, detail, sender, content, password, ttl, report, onFileSent);
      this.state.set({ step: 'sent' });
    } catch (failure) {
      this.state.set({ step: 'editing', failure });
    }
  }

  /** Discards a picked file once no send needs it any more. */
  discard(file: SecretFile): void {
    const unlessSending = () => {
      if (this.state.get().step === 'sending') return;
      stop();
      void services().files.discard(file.uri);
    };
    const stop = this.state.subscribe(unlessSending);
    unlessSending();
  }

  /** Called when the user has left the screen. */
  forget(): void {
    if (activeSecret === this) activeSecret = null;
  }
}
