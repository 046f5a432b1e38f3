import { afterAll, expect, test } from 'vitest';
import { prepare } from './fixtures/run';

// It looks for the bridge, for a local file and for a window of its own.
const tries = `<!doctype html><body><script>
  const picture = new Image();
  picture.onerror = () => {
    parent.postMessage(typeof bridge + ' ' + location.href, '*');
    open('https://popup.example/');
  };
  picture.src = 'tsr-file://local/etc/passwd';
</script>`;
const standin = await prepare('frames', {
  'moved.example': (_request, answer) => answer.writeHead(302, { location: 'https://framed.example/' }).end(),
  'framed.example': (_request, answer) => answer.writeHead(200, { 'content-type': 'text/html' }).end(tries),
});
afterAll(() => standin.close());

test('a frame of another site gets no bridge, no file and no window', async () => {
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
