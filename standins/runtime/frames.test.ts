import { afterAll, expect, test } from 'vitest';
import { prepare } from './fixtures/run';

// The frame tries to reach the bridge, load a local file and open a window.
const tries = `<!doctype html><body><script>
  const picture = new Image();
  picture.onerror = () => {
    parent.postMessage(typeof bridge + ' ' + location.href, '*');
    open('https://popup.example/');
  };
  picture.src = 'tsr-file://local/etc/passwd';
</script>`;
// The frame stops every key event, and reports at the end which ones it got.
const greedy = `<!doctype html><input><script>
  const field = document.querySelector('input');
  const got = [];
  for (const type of ['keydown', 'keypress', 'keyup'])
    addEventListener(type, (event) => {
      event.stopImmediatePropagation();
      got.push(type + ' ' + event.key);
      if (type === 'keyup' && event.key === '.') parent.postMessage(got.join(', ') + ': ' + field.value, '*');
    }, true);
  field.focus();
  parent.postMessage('ready', '*');
</script>`;
const standin = await prepare('frames', {
  'moved.example': (_request, answer) => answer.writeHead(302, { location: 'https://framed.example/' }).end(),
  'framed.example': (_request, answer) => answer.writeHead(200, { 'content-type': 'text/html' }).end(tries),
  'keys.example': (_request, answer) =>
    answer.writeHead(200, { 'content-type': 'text/html', 'content-security-policy': "connect-src 'none'" }).end(greedy),
});
afterAll(() => standin.close());

test('a frame of another site gets no bridge, no local file and no popup', async () => {
  const { end, output } = standin.run('frame');
  expect({ ...(await end), said: output().split('\n') }).toEqual({
    code: 0,
    left: 0,
    said: [
      'undefined https://framed.example/',
      'file for a frame',
      'will-redirect frame https://framed.example/',
      'window https://popup.example/',
    ],
  });
});

test('the shell gets every key event before a frame does, and can prevent it', async () => {
  const { end, output } = standin.run('keys');
  expect({ ...(await end), said: output().split('\n') }).toEqual({
    code: 0,
    left: 0,
    said: [
      'ready',
      'keydown a, keypress a, keyup a, keydown b, keypress b, keyup b, keydown ., keypress ., keyup .: ab.',
      // A keydown that was prevented has no keyup.
      'keyDown a, keyUp a, keyDown x, keyDown b, keyUp b, keyDown ., keyUp .',
    ],
  });
});
