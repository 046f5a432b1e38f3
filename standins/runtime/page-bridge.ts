// The shell's end of one page's bridge: the page's socket, and messages that wait until it is open.
import { toApp } from './edge';
import type { PageLink } from './edge';
import { ipcMain } from './ipc-main';
import { dropLink, fromLink, post } from './ports';
import type { Frame, Link, MessagePortMain } from './ports';
import type { WebContents } from './web-contents';

export class PageBridge implements PageLink {
  private socket: Link | null = null;
  /** Messages sent while a new document loads. Null when nothing has to wait. */
  private early: (() => void)[] | null = null;
  private closed = false;
  /** Callbacks of `drained` that wait for the page's answer. */
  private readonly draining: (() => void)[] = [];

  constructor(
    private readonly contents: WebContents,
    /** Handlers for calls of the stand-in's own page scripts. */
    private readonly questions: Record<string, (...args: unknown[]) => unknown>,
  ) {}

  linked(link: Link): void {
    const early = this.early ?? [];
    this.socket = link;
    this.early = null;
    for (const send of early) send();
  }

  gone(link: Link): void {
    if (this.socket === link) {
      this.socket = null;
      for (const done of this.draining.splice(0)) done();
    }
    dropLink(link);
  }

  /** Resolves once everything that the page has sent so far has arrived. A navigation would lose what is still in its socket. */
  async drained(): Promise<void> {
    const { socket } = this;
    if (!socket) return;
    const answered = new Promise<void>((done) => this.draining.push(done));
    socket({ t: 'drain' });
    await answered;
  }

  sync(channel: string, args: unknown[]): unknown {
    if (channel === 'standin:document') {
      // A new document, before any of its scripts run. Messages wait from now on until its socket is open.
      if (this.socket) this.gone(this.socket);
      this.early = [];
      this.contents.mainFrame.url = toApp(String(args[0]));
      return null;
    }
    const event = this.event() as { returnValue?: unknown };
    ipcMain.emit(channel, event, ...args);
    return event.returnValue;
  }

  frame(message: Frame, link: Link): void {
    if (message.t === 'drained') return link === this.socket ? this.draining.shift()?.() : undefined;
    // Ignores messages that a closed page has sent at the last moment.
    if (!this.closed && !fromLink(message)) void this.take(message, link);
  }

  private event(): object {
    return { sender: this.contents, senderFrame: this.contents.mainFrame, frameId: 1, processId: 1, ports: [] };
  }

  private async take(message: Frame, link: Link): Promise<void> {
    const channel = String(message.channel);
    const args = message.args as unknown[];
    if (message.t === 'send') return void ipcMain.emit(channel, this.event(), ...args);
    const id = message.id ?? 0;
    const own = this.questions[channel];
    if (own) return link({ t: 'reply', id, value: await own(...args) });
    try {
      link({ t: 'reply', id, value: await ipcMain.answer(channel, this.event(), args) });
    } catch (error) {
      // Electron logs these errors too, so they must contain no secrets.
      console.error(`Error occurred in handler for '${channel}':`, error);
      link({ t: 'reply', id, error: `Error invoking remote method '${channel}': ${String(error)}` });
    }
  }

  deliver(channel: string, args: unknown[], ports: MessagePortMain[]): void {
    if (this.early) this.early.push(() => this.deliver(channel, args, ports));
    else if (this.socket) post(this.socket, { t: 'event', channel, args }, ports);
  }

  close(): void {
    this.closed = true;
    if (this.socket) this.gone(this.socket);
  }
}
