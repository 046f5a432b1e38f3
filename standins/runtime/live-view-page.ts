// The web page of the live view (see live-view.ts): shows pictures of the app's windows, and sends back mouse, keys and files. `view` is
// embedded as source text, so it can use nothing from outside itself.
import type { FromViewer, Question, ToViewer } from './live-view-wire';
import type { MenuEntry } from './desk';

const STYLE = `
  * { box-sizing: border-box; margin: 0; font: inherit }
  html { height: 100%; overflow: hidden; background: #17181c; color: #eee; font: 14px/1.45 system-ui, sans-serif; user-select: none }
  [hidden] { display: none !important }
  canvas { position: fixed }
  #keys { position: fixed; bottom: 0; width: 1px; height: 1px; opacity: 0; border: 0; padding: 0; resize: none }
  #state { position: fixed; inset: 0; display: grid; place-content: center; justify-items: center; gap: 12px }
  button { padding: 6px 14px; border: 1px solid #0003; border-radius: 7px; background: #e8e9ed; color: #111; cursor: pointer }
  button:hover, button:focus-visible { background: #2f6fed; color: #fff; outline: 0 }
  dialog { margin: auto; border: 0; border-radius: 12px; padding: 18px; width: min(440px, 92vw); background: #fff; color: #111; box-shadow: 0 12px 48px #0006 }
  dialog p { white-space: pre-wrap; overflow-wrap: anywhere; user-select: text }
  dialog:focus { outline: 0 }
  dialog strong { font-weight: 600 }
  dialog input:not([type=file]) { width: 100%; margin-top: 12px; padding: 7px 9px; border: 1px solid #bbb; border-radius: 7px }
  dialog label { display: block; margin-top: 12px }
  dialog input[type=file] { max-width: 100% }
  dialog footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 16px }
  dialog.menu { margin: 0; right: auto; bottom: auto; width: max-content; min-width: 170px; padding: 5px; border-radius: 9px }
  dialog.menu::backdrop { background: none }
  dialog.menu button { display: block; width: 100%; border: 0; background: none; text-align: start }
  dialog.menu button:hover:enabled, dialog.menu button:focus-visible { background: #2f6fed }
  dialog.menu button:disabled { color: #999; cursor: default; background: none }
  dialog.menu hr { margin: 5px 8px; border: 0; border-top: 1px solid #ddd }
  #notices { position: fixed; right: 14px; bottom: 14px; display: grid; gap: 8px; width: min(320px, 80vw) }
  #notices button { position: relative; padding: 10px 14px; border: 0; border-radius: 10px; background: #fff; color: #111; text-align: start; box-shadow: 0 4px 20px #0004; overflow-wrap: anywhere }
  #notices strong { display: block; font-weight: 600 }
`;

function view(): void {
  const find = <T extends HTMLElement>(id: string): T => document.getElementById(id) as T;
  const keys = find<HTMLTextAreaElement>('keys');
  const state = find('state');
  const notices = find('notices');
  const desk = find('desk');
  const place = location.href.split('#')[0]!;
  const socket = new WebSocket(place.replace('http', 'ws'));
  socket.binaryType = 'arraybuffer';
  const send = (message: FromViewer): void => {
    if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
  };
  const make = <K extends keyof HTMLElementTagNameMap>(name: K, text = '', more: object = {}): HTMLElementTagNameMap[K] =>
    Object.assign(document.createElement(name), { textContent: text }, more);

  // Windows
  type Place = { id: number; x: number; y: number; width: number; height: number };
  let places: Place[] = [];
  const canvases = new Map<number, HTMLCanvasElement>();
  /** Below 1 if the browser is smaller than the app's minimum size. */
  let scale = 1;
  const layOut = (): void => {
    const [main] = places;
    scale = main ? Math.min(1, innerWidth / main.width, innerHeight / main.height) : 1;
    for (const [id, canvas] of canvases) canvas.hidden = !places.some((pane) => pane.id === id);
    for (const [at, { id, x, y, width, height }] of places.entries()) {
      const canvas = canvases.get(id) ?? make('canvas');
      canvases.set(id, canvas);
      if (!canvas.isConnected) desk.append(canvas);
      const [left, top] = at ? [x, y] : [0, 0];
      Object.assign(canvas.style, {
        left: `${left * scale}px`,
        top: `${top * scale}px`,
        zIndex: at,
        width: `${width * scale}px`,
        height: `${height * scale}px`,
      });
    }
    state.hidden = places.length > 0;
    if (!main)
      state.replaceChildren(make('p', 'The window is hidden.'), make('button', 'Show it', { onclick: () => send({ type: 'show' }) }));
  };
  const draw = async (data: ArrayBuffer): Promise<void> => {
    const canvas = canvases.get(new DataView(data).getUint32(0, true));
    const picture = await createImageBitmap(new Blob([new Uint8Array(data, 4)]));
    if (canvas) {
      if (canvas.width !== picture.width || canvas.height !== picture.height)
        Object.assign(canvas, { width: picture.width, height: picture.height });
      const pen = canvas.getContext('2d')!;
      pen.clearRect(0, 0, canvas.width, canvas.height);
      pen.drawImage(picture, 0, 0);
      state.hidden = !canvas.hidden;
    }
    picture.close();
  };

  // Dialogs, menus and notifications of the system
  const dialogs = new Map<number, HTMLDialogElement>();
  let pointer = { x: 0, y: 0 };
  const entries = (menu: MenuEntry[], before: string[], answer: (labels: string[]) => void): HTMLElement[] =>
    menu.flatMap(({ label, type, enabled, checked, submenu }) => {
      if (type === 'separator') return [make('hr')];
      if (submenu) return [make('button', label, { disabled: true }), ...entries(submenu, [...before, label], answer)];
      return [make('button', checked ? `✓ ${label}` : label, { disabled: enabled === false, onclick: () => answer([...before, label]) })];
    });
  const ask = ({ id, text, more, buttons, menu, path, upload }: Question): void => {
    // The menu itself gets the focus, so that no entry is preselected.
    const dialog = make('dialog', '', menu ? { className: 'menu', autofocus: true, tabIndex: -1 } : {});
    const answer = (given: unknown): void => {
      over(id);
      send({ type: 'answer', id, answer: given });
    };
    dialog.oncancel = (event) => {
      event.preventDefault();
      answer(null);
    };
    dialogs.set(id, dialog);
    document.body.append(dialog);
    if (menu) {
      dialog.append(...entries(menu, [], answer));
      dialog.onclick = ({ clientX, clientY }) => {
        const { left, right, top, bottom } = dialog.getBoundingClientRect();
        if (clientX < left || clientX > right || clientY < top || clientY > bottom) answer(null);
      };
    } else {
      const question = make('p');
      question.append(make('strong', text));
      dialog.append(question);
      if (more) dialog.append(make('p', more));
    }
    const footer = make('footer');
    if (path !== undefined) {
      const field = make('input', '', { value: path, ariaLabel: text, spellcheck: false });
      const done = (): void => answer(field.value);
      field.onkeydown = (event) => {
        if (event.key !== 'Enter') return;
        // Enter must not reach the app's window, which gets the focus now.
        event.preventDefault();
        done();
      };
      dialog.append(field);
      if (upload) {
        const files = make('input', '', { type: 'file', multiple: text.includes(';'), ariaLabel: 'From this browser' });
        files.onchange = async () => (field.value = (await sendFiles(files.files!)).join(';'));
        const label = make('label', 'Or from the machine of this browser: ');
        label.append(files);
        dialog.append(label);
      }
      footer.append(make('button', 'Cancel', { onclick: () => answer(null) }), make('button', 'OK', { onclick: done }));
    }
    for (const [at, label] of (buttons ?? []).entries()) footer.append(make('button', label, { onclick: () => answer(at) }));
    if (footer.childElementCount) dialog.append(footer);
    dialog.showModal();
    if (!menu) return;
    const { width, height } = dialog.getBoundingClientRect();
    const [left, top] = [Math.min(pointer.x, innerWidth - width - 4), Math.min(pointer.y, innerHeight - height - 4)];
    Object.assign(dialog.style, { left: `${Math.max(4, left)}px`, top: `${Math.max(4, top)}px` });
  };
  const over = (id: number): void => {
    dialogs.get(id)?.remove();
    dialogs.delete(id);
    find(`notice${id}`)?.remove();
    if (!dialogs.size) keys.focus();
  };
  const sendFiles = (files: Iterable<File>): Promise<string[]> =>
    Promise.all(
      Array.from(files, async (file) => (await fetch(`${place}/${encodeURIComponent(file.name)}`, { method: 'POST', body: file })).text()),
    );

  const hear = (message: ToViewer): void => {
    if (message.type === 'panes') {
      places = message.panes;
      layOut();
    } else if (message.type === 'cursor') desk.style.cursor = message.cursor;
    else if (message.type === 'copied') navigator.clipboard?.writeText(message.text).catch(() => {});
    else if (message.type === 'ask') ask(message.question);
    else if (message.type === 'over') over(message.id);
    else {
      const { id, title, body, url } = message;
      const notice = make('button', '', { id: `notice${id}` });
      notice.append(make('strong', title), body);
      notice.onclick = () => {
        if (url && /^(https?|mailto|tel):/.test(url)) open(url, '_blank', 'noreferrer');
        send({ type: 'answer', id, answer: 'click' });
        notice.remove();
      };
      notices.append(notice);
      setTimeout(() => notice.remove(), 10_000);
    }
  };
  socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    if (typeof data === 'string') return hear(JSON.parse(data) as ToViewer);
    void draw(data)
      .catch(() => {})
      .then(() => send({ type: 'drawn' }));
  };
  const size = (): void => send({ type: 'size', width: innerWidth, height: innerHeight, ratio: devicePixelRatio });
  const focus = (): void => send({ type: 'focus', focused: document.hasFocus() });
  socket.onopen = () => {
    size();
    focus();
  };
  socket.onclose = () => {
    document.title = 'Tessarine has ended';
    desk.hidden = true;
    state.hidden = false;
    state.replaceChildren(make('p', 'Tessarine has ended. Each start has an address of its own.'));
  };
  addEventListener('resize', size);
  addEventListener('focus', focus);
  addEventListener('blur', focus);

  // Mouse input. Moves and wheel turns are merged, and sent once per animation frame.
  const modifiers = (event: MouseEvent | KeyboardEvent): number =>
    (event.altKey ? 1 : 0) + (event.ctrlKey || event.metaKey ? 2 : 0) + (event.shiftKey ? 8 : 0);
  let later: Extract<FromViewer, { type: 'mouse' }> | undefined;
  const flush = (): void => {
    if (later) send(later);
    later = undefined;
  };
  /** The window that gets all mouse events while a button is pressed. */
  let held: Place | undefined;
  const spot = (event: MouseEvent): { pane: Place; x: number; y: number } | undefined => {
    const under = places.find(({ id }) => canvases.get(id) === event.target);
    const pane = held ?? under;
    if (!pane) return undefined;
    const { left, top } = canvases.get(pane.id)!.getBoundingClientRect();
    return { pane, x: (event.clientX - left) / scale, y: (event.clientY - top) / scale };
  };
  const mouse =
    (type: string) =>
    (event: MouseEvent): void => {
      pointer = { x: event.clientX, y: event.clientY };
      const at = spot(event);
      if (!at) return;
      event.preventDefault();
      const isPress = type === 'mousePressed' || type === 'mouseReleased';
      if (type === 'mousePressed') {
        keys.focus();
        held = at.pane;
      }
      if (type === 'mouseReleased' && !event.buttons) held = undefined;
      const pressed = ['left', 'middle', 'right', 'back', 'forward'];
      const button = isPress ? pressed[event.button] : (pressed[[0, 0, 2, 0, 1][event.buttons & 7] ?? 0] ?? 'left');
      const sent: Record<string, unknown> = { type, x: at.x, y: at.y, modifiers: modifiers(event), buttons: event.buttons };
      Object.assign(sent, { button: isPress || event.buttons ? button : 'none', clickCount: isPress ? event.detail : 0 });
      if (event instanceof WheelEvent) {
        const unit = event.deltaMode ? 40 : 1;
        const before = later?.event.type === type ? later.event : {};
        sent.deltaX = event.deltaX * unit + Number(before.deltaX ?? 0);
        sent.deltaY = event.deltaY * unit + Number(before.deltaY ?? 0);
      }
      if (isPress || later?.event.type !== type) flush();
      if (isPress) return send({ type: 'mouse', pane: at.pane.id, event: sent });
      if (!later) requestAnimationFrame(flush);
      later = { type: 'mouse', pane: at.pane.id, event: sent };
    };
  addEventListener('mousedown', mouse('mousePressed'));
  addEventListener('mouseup', mouse('mouseReleased'));
  addEventListener('mousemove', mouse('mouseMoved'));
  addEventListener('wheel', mouse('mouseWheel'), { passive: false });
  addEventListener('contextmenu', (event) => event.preventDefault());

  const key = (event: KeyboardEvent): void => {
    const command = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph');
    // Pasted and composed text is sent by the `paste` and `input` handlers below.
    if (event.isComposing || event.key === 'Dead' || event.key === 'Process' || (command && event.key.toLowerCase() === 'v')) return;
    event.preventDefault();
    flush();
    const isDown = event.type === 'keydown';
    const letter = Array.from(event.key).length === 1;
    const text = event.key === 'Enter' ? '\r' : letter && !command ? event.key : undefined;
    const { code, location: side, keyCode: windowsVirtualKeyCode, repeat: autoRepeat } = event;
    const type = isDown ? (text ? 'keyDown' : 'rawKeyDown') : 'keyUp';
    const sent = { type, key: event.key, code, location: side, windowsVirtualKeyCode, autoRepeat, modifiers: modifiers(event) };
    const shortcut = isDown && command ? `CmdOrCtrl+${event.shiftKey ? 'Shift+' : ''}${event.key.toUpperCase()}` : '';
    send({ type: 'key', event: isDown && text ? { ...sent, text } : sent, shortcut });
  };
  const write = (): void => {
    if (keys.value) send({ type: 'text', text: keys.value });
    keys.value = '';
  };
  keys.addEventListener('keydown', key);
  keys.addEventListener('keyup', key);
  keys.addEventListener('input', (event) => {
    if (!(event as InputEvent).isComposing) write();
  });
  keys.addEventListener('compositionend', write);
  keys.addEventListener('paste', (event) => {
    event.preventDefault();
    const files = Array.from(event.clipboardData?.files ?? []);
    if (files.length) return void sendFiles(files).then((sent) => drop(sent, pointer));
    send({ type: 'paste', text: event.clipboardData?.getData('text/plain') ?? '' });
  });

  // Files dropped on a window, from the viewer's machine
  const drop = (files: string[], { x, y }: { x: number; y: number }): void => {
    const [main] = places;
    if (main) send({ type: 'drop', pane: main.id, x: x / scale, y: y / scale, files });
  };
  addEventListener('dragover', (event) => event.preventDefault());
  addEventListener('drop', (event) => {
    event.preventDefault();
    const { clientX: x, clientY: y } = event;
    void sendFiles(event.dataTransfer?.files ?? []).then((files) => files.length && drop(files, { x, y }));
  });
}

export const viewPage = (): string => `<!doctype html><html lang="en"><meta charset="utf-8"><title>Tessarine</title>
<link rel="icon" href="data:,"><style>${STYLE}</style>
<div id="desk"></div><div id="state">Tessarine is starting …</div><div id="notices"></div>
<textarea id="keys" autofocus aria-label="Tessarine" autocomplete="off" spellcheck="false"></textarea>
<script>(${String(view)})()</script></html>`;
