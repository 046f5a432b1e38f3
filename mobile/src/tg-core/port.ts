import type { DesktopBridge } from '../desktop/bridge';

export const PORT_MESSAGE = 'tdlib-port';
export const PORT_TIMEOUT_MS = 10_000;

export const withMessage = (failure: unknown, otherwise: string): Error =>
  failure instanceof Error && failure.message !== '' ? failure : new Error(otherwise);

/** Requests a port to the TDLib worker from the shell. It arrives as a window message, accepted only from the page's own origin. */
export function obtainPort(
  shell: Pick<DesktopBridge, 'telegram'>,
  target: Pick<Window, 'addEventListener' | 'removeEventListener'> = window,
  origin: string = location.origin,
  timeoutMs: number = PORT_TIMEOUT_MS,
): Promise<MessagePort> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      stop();
      reject(new Error('The shell gave no TDLib port in time'));
    }, timeoutMs);
    const hear = ({ origin: from, data, ports }: MessageEvent<unknown>) => {
      const tag = typeof data === 'object' && data !== null ? (data as { tessarine?: unknown }).tessarine : undefined;
      const [port] = ports;
      if (from !== origin || tag !== PORT_MESSAGE || !port) return;
      stop();
      resolve(port);
    };
    const stop = () => {
      clearTimeout(timer);
      target.removeEventListener('message', hear);
    };
    target.addEventListener('message', hear);
    try {
      shell.telegram.requestPort();
    } catch (failure) {
      stop();
      reject(withMessage(failure, 'The shell refused a TDLib port'));
    }
  });
}
