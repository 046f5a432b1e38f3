import { expect, test, vi } from 'vitest';
import { askPopup, Dialogs } from './dialogs';
import { handleBridgeEvent, type WebAppHost } from './events';
import { parseWebAppMessage, MessageLimit, webAppOrigin } from './messages';
import { tdlibTheme, webAppTheme } from './theme';

test('each event calls its function, and missing or invalid data counts as empty', async () => {
  const done: unknown[] = [];
  const note =
    (name: string, answer?: unknown) =>
    (...given: unknown[]) => {
      done.push([name, ...given]);
      return answer as never;
    };
  const host: WebAppHost = {
    openLink: note('link'),
    openTelegramLink: note('telegram'),
    close: note('close'),
    sendData: note('data'),
    popup: note('popup', 'b'),
    setMainButton: note('main'),
    setBackButton: note('back'),
    theme: () => 'theme' as never,
    viewport: () => ({ height: 560, stable: true }),
  };
  const say = async (event: string, data?: unknown) => {
    done.length = 0;
    const replies = await handleBridgeEvent(event, data, host);
    return [...done, ...replies.map((reply) => [reply.event, reply.data])];
  };
  const theme = ['theme_changed', { theme_params: 'theme' }];
  const viewport = ['viewport_changed', { height: 560, is_state_stable: true, is_expanded: true }];
  const popup = (...buttons: object[]) => ['popup', { title: 'T', message: '', buttons }];
  const cases: [event: string, data: unknown, expected: unknown[]][] = [
    ['iframe_ready', undefined, [theme, viewport]],
    ['web_app_expand', {}, []],
    ['anything', { url: 'https://a.example' }, []],
    ['web_app_open_link', { url: 'HTTPS://a.example/' }, [['link', 'HTTPS://a.example/']]],
    ['web_app_open_link', { url: 'file:///etc/passwd' }, []],
    ['web_app_open_link', 'https://a.example', []],
    ['web_app_open_tg_link', { path_full: '/tearound_bot' }, [['telegram', 'https://t.me/tearound_bot']]],
    ['web_app_open_tg_link', { path_full: '.evil.example' }, []],
    ['web_app_close', null, [['close']]],
    ['web_app_data_send', { data: 'x'.repeat(5000) }, [['data', 'x'.repeat(4096)]]],
    ['web_app_setup_main_button', { text: 'Pay' }, [['main', { visible: false, text: 'Pay', active: true }]]],
    ['web_app_setup_main_button', { is_visible: true, text: 7, is_active: false }, [['main', { visible: true, text: '', active: false }]]],
    ['web_app_setup_back_button', { is_visible: 'yes' }, [['back', false]]],
    [
      'web_app_open_popup',
      { title: 'T', buttons: [{ id: 'a' }, null, { type: 'close' }, { id: 'd' }] },
      [
        popup({ id: 'a', text: '', type: '' }, { id: '', text: '', type: '' }, { id: '', text: '', type: 'close' }),
        ['popup_closed', { button_id: 'b' }],
      ],
    ],
    ['web_app_open_invoice', { slug: 's' }, [['invoice_closed', { slug: 's', status: 'cancelled' }]]],
    ['web_app_request_phone', {}, [['phone_requested', { status: 'cancelled' }]]],
    ['web_app_read_text_from_clipboard', { req_id: 'r' }, [['clipboard_text_received', { req_id: 'r', data: null }]]],
  ];
  for (const [event, data, expected] of cases) expect(await say(event, data), event).toEqual(expected);
});

test('only JSON text with an event name is accepted, and only an https address is opened', () => {
  const event = (eventData: unknown) => JSON.stringify({ eventType: 'e', eventData });
  for (const [data, expected] of [
    [event({ a: 1 }), { eventType: 'e', eventData: { a: 1 } }],
    [event('{"a":1}'), { eventType: 'e', eventData: { a: 1 } }],
    [event('{a'), { eventType: 'e', eventData: '{a' }],
    ['{"eventType":""}', null],
    ['[{"eventType":"e"}]', null],
    ['null', null],
    ['{', null],
    [{ eventType: 'e' }, null],
  ])
    expect(parseWebAppMessage(data)).toEqual(expected);
  for (const [address, origin] of [
    ['https://tea.example:8443/a#b', 'https://tea.example:8443'],
    ['http://tea.example/', null],
    ['javascript:alert(1)', null],
    ['https://', null],
    ['', null],
  ] as const)
    expect(webAppOrigin(address)).toBe(origin);
});

test('many messages, or very long ones, exceed the rate limit', () => {
  let now = 0;
  const limit = new MessageLimit(() => now);
  const heard = (data: unknown) => {
    let count = 0;
    while (count < 5000 && limit.take(data)) count++;
    return count;
  };
  expect(heard('{}')).toBeGreaterThan(1000);
  expect(heard('{}')).toBeLessThan(2);
  now += 60_000;
  expect(heard('x'.repeat(100_000))).toBeLessThan(20);
});

test('only one dialog is open at a time, and at most three follow each other', async () => {
  let now = 0;
  const dialogs = new Dialogs(() => now);
  let close = (_: string) => {};
  const open = dialogs.show(() => new Promise<string>((resolve) => (close = resolve)));
  const next = () => dialogs.show(async () => 'shown');
  expect(await next()).toBeNull();
  close('first');
  expect([await open, await next(), await next(), await next()]).toEqual(['first', 'shown', 'shown', null]);
  now += 5000;
  expect(await next()).toBe('shown');
});

test('popup buttons without a text are labelled by their type, and closing a popup presses no destructive button', async () => {
  const asked: unknown[] = [];
  let pressed = 1;
  vi.stubGlobal('tessarine', { ui: { dialog: async (question: unknown) => (asked.push(question), pressed) } });
  const button = (id: string, type: string, text = '') => ({ id, type, text });
  const empty = button('go', 'destructive', 'Empty the pot');
  expect(await askPopup({ title: 'Sure?', message: '', buttons: [empty, button('', 'close'), button('c', 'cancel')] })).toBe('');
  expect(await askPopup({ title: 'Now?', message: '', buttons: [empty] })).toBeNull();
  pressed = 0;
  expect(await askPopup({ title: '', message: 'Done', buttons: [] })).toBeNull();
  expect(asked).toEqual([
    {
      title: 'Sure?',
      buttons: [
        { text: 'Empty the pot', style: 'destructive' },
        { text: 'Close', style: 'cancel' },
        { text: 'Cancel', style: 'cancel' },
      ],
    },
    {
      title: 'Now?',
      buttons: [
        { text: 'Empty the pot', style: 'destructive' },
        { text: 'Close', style: 'cancel' },
      ],
    },
    { title: '', message: 'Done', buttons: [{ text: 'Close', style: 'cancel' }] },
  ]);
});

test('theme colours are converted to hex without alpha', () => {
  const colours = { background: '#10203040', surface: 'rgba(1,2,3,0.5)', text: '#FFFFFF', muted: '#000001', accent: '#3390EC' };
  const palette = { ...colours, onAccent: '#FFFFFF', danger: '#C62828' };
  expect(webAppTheme(palette)).toMatchObject({ bg_color: '#102030', secondary_bg_color: '#888888', link_color: '#3390EC' });
  expect(tdlibTheme(palette)).toMatchObject({ background_color: 0x102030, header_background_color: 8947848, hint_color: 1 });
});
