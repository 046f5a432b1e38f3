import { beforeEach, expect, test, vi } from 'vitest';
import type { ProxyRequest, ProxyResponse } from './bridge';
import { bridgeFetch, bridgeXhr } from './transport';

const request = vi.fn<(request: ProxyRequest, onProgress?: (fraction: number) => void) => Promise<ProxyResponse>>();
beforeEach(() => {
  request.mockReset();
  vi.stubGlobal('tessarine', { api: { request } });
});

test('a fetch crosses the bridge as one request', async () => {
  request.mockResolvedValueOnce({ status: 200, headers: { 'x-a': 'b' }, body: new TextEncoder().encode('{"a":"é"}') });
  const answer = await bridgeFetch(new URL('https://chat.example/api'), { method: 'post', headers: [['X-Poll', '1']], body: '{}' });
  expect([await answer.json(), answer.headers.get('x-a')]).toEqual([{ a: 'é' }, 'b']);
  expect(request.mock.calls).toEqual([[{ method: 'POST', url: 'https://chat.example/api', headers: { 'X-Poll': '1' }, body: '{}' }]]);

  for (const status of [204, 205, 304]) {
    request.mockResolvedValueOnce({ status, headers: {}, body: 'x' });
    const bare = await bridgeFetch('/a');
    expect([bare.status, bare.body]).toEqual([status, null]);
  }
  request.mockRejectedValueOnce(new Error('refused by the shell'));
  await expect(bridgeFetch('/a')).rejects.toThrow(new TypeError('Network request failed'));
  await expect(bridgeFetch('/a', { method: 'put' })).rejects.toThrow('Unsupported method');
  await expect(bridgeFetch('/a', { method: 'POST', body: new Uint8Array(1) })).rejects.toThrow('Unsupported body');
});

test('a request object sends exactly the given bytes and reports its progress', async () => {
  const bytes = new Uint8Array(2000).subarray(500, 1500);
  const sent = bridgeXhr();
  const heard = vi.fn();
  sent.upload.onprogress = heard;
  sent.responseType = 'arraybuffer';
  request.mockImplementation(async (_request, onProgress) => {
    onProgress?.(0.5);
    return { status: 200, headers: {}, body: 'done' };
  });
  const loaded = new Promise<void>((resolve) => (sent.onload = resolve));
  sent.open('POST', '/up');
  sent.setRequestHeader('A', '1');
  sent.setRequestHeader('A', '2');
  sent.send(bytes);
  await loaded;
  const [asked] = request.mock.calls[0]!;
  expect(asked).toEqual({ method: 'POST', url: '/up', headers: { A: '2' }, body: new ArrayBuffer(1000), responseType: 'arraybuffer' });
  expect(heard.mock.calls).toEqual([[{ lengthComputable: true, loaded: 500, total: 1000 }]]);
  expect([sent.status, sent.responseText]).toEqual([200, 'done']);

  const text = bridgeXhr();
  text.send('{}');
  expect(request.mock.calls[1]).toEqual([{ method: 'GET', url: '', headers: {}, body: '{}' }, undefined]);
});
