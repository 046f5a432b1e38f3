// Connects one window's page to the live view: sends pictures of the page, and gets mouse, keys and files.
import type { Params } from './chromium';
import type { WebContents } from './web-contents';

const TELL = 'standinView';

interface Host {
  picture(png: Buffer): void;
  cursor(cursor: string): void;
  copied(text: string): void;
  askForFiles(multiple: boolean): Promise<string[]>;
  /** Whether any viewer is connected. */
  watched(): boolean;
}

/** Runs in the page, in an isolated world. Reports the mouse cursor and copied text, which the pictures don't show. */
function watch(tell: string): void {
  const say = (kind: string, value: string): void =>
    (window as unknown as Record<string, (text: string) => void>)[tell]?.(JSON.stringify([kind, value]));
  let last = '';
  addEventListener(
    'mousemove',
    ({ target, clientX, clientY }) => {
      let { cursor } = getComputedStyle(target as Element);
      if (cursor === 'auto') {
        const { startContainer, startOffset } = document.caretRangeFromPoint(clientX, clientY) ?? {};
        const onText = startContainer?.nodeType === 3 && startOffset !== undefined && startContainer.parentElement === target;
        const field = (target as Element).matches('textarea, input:not([type=checkbox], [type=radio], [type=range], [type=button])');
        const selectable = getComputedStyle(target as Element).userSelect !== 'none';
        cursor = field || (onText && selectable) ? 'text' : (target as Element).closest('a[href]') ? 'pointer' : 'default';
      }
      if (cursor !== last) say('cursor', (last = cursor));
    },
    { passive: true },
  );
  const copied = (event: ClipboardEvent): void => {
    const field = document.activeElement;
    const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
    const selected = isField ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0) : String(getSelection());
    const text = event.defaultPrevented ? (event.clipboardData?.getData('text/plain') ?? '') : selected;
    if (text) say('copied', text);
  };
  addEventListener('copy', copied);
  addEventListener('cut', copied);
}

export class Pane {
  private unanswered: number[] = [];

  constructor(
    private readonly contents: WebContents,
    private readonly host: Host,
  ) {
    contents.hear('Page.screencastFrame', (frame) => this.frame(String(frame.data), Number(frame.sessionId)));
    contents.hear('Page.fileChooserOpened', (chooser) => void this.choose(chooser).catch(() => {}));
    // Closes `alert` and the like at once: they block the page, and the app doesn't use them.
    contents.hear('Page.javascriptDialogOpening', () => void this.input('Page.handleJavaScriptDialog', { accept: true }));
    contents.hear('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== TELL) return;
      const [kind, value] = JSON.parse(String(payload)) as ['cursor' | 'copied', string];
      host[kind](value);
    });
    contents.on('did-finish-load', () => void this.start());
    contents.attached
      .then(() =>
        // Sent together, without waiting for each answer: the first document loads right after this.
        Promise.all([
          contents.cdp('Runtime.enable'),
          contents.cdp('Runtime.addBinding', { name: TELL, executionContextName: 'view' }),
          contents.cdp('Page.addScriptToEvaluateOnNewDocument', {
            worldName: 'view',
            source: `(${String(watch)})(${JSON.stringify(TELL)})`,
          }),
          contents.cdp('Page.setInterceptFileChooserDialog', { enabled: true }),
          contents.cdp('Emulation.setFocusEmulationEnabled', { enabled: true }),
        ]),
      )
      .catch((error: unknown) => console.error('The live view misses something:', error));
  }

  input(method: string, params: Params): void {
    this.contents.cdp(method, params).catch(() => {});
  }

  /** Restarts the screencast, which sends a picture at once. Later pictures come only when something has changed. */
  async start(): Promise<void> {
    if (!this.host.watched()) return;
    await this.contents.attached;
    await this.contents.cdp('Page.stopScreencast').catch(() => {});
    // This page consists of flat surfaces: for these PNG is smaller than JPEG, and takes half as long to encode.
    await this.contents.cdp('Page.startScreencast', { format: 'png' }).catch(() => {});
  }

  rest(): void {
    this.input('Page.stopScreencast', {});
  }

  /** Tells Chromium that a viewer has drawn the last picture. After two pictures without an answer it stops sending. */
  taken(): void {
    for (const sessionId of this.unanswered.splice(0)) this.input('Page.screencastFrameAck', { sessionId });
  }

  private frame(data: string, sessionId: number): void {
    this.unanswered.push(sessionId);
    this.host.picture(Buffer.from(data, 'base64'));
  }

  /** Asks the viewer for files: the pictures don't show the system's own file dialog. */
  private async choose({ backendNodeId, mode }: Params): Promise<void> {
    const files = await this.host.askForFiles(mode === 'selectMultiple');
    if (files.length) await this.contents.cdp('DOM.setFileInputFiles', { files, backendNodeId });
  }

  /** Pastes from Chromium's clipboard, so that the page's own paste handlers run. */
  async paste(text: string): Promise<void> {
    const expression = `navigator.clipboard.writeText(${JSON.stringify(text)})`;
    await this.contents.cdp('Runtime.evaluate', { expression, userGesture: true, awaitPromise: true }).catch(() => {});
    this.contents.edit('Paste');
  }

  drop(x: number, y: number, files: string[]): void {
    const data = { items: [], files, dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop']) this.input('Input.dispatchDragEvent', { type, x, y, data });
  }
}
