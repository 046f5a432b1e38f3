import type { Session } from 'electron';
import type { ProxyResponse } from './bridge';

export declare function request(
  session: Session,
  baseUrl: string,
  request: unknown,
  onProgress?: (fraction: number) => void,
): Promise<ProxyResponse>;
export declare function originHeaders(
  details: {
    url: string;
    webContentsId?: number | undefined;
    requestHeaders: Record<string, string>;
    frame?: { url: string } | null | undefined;
    referrer?: string;
  },
  baseUrl: string,
  mainContentsId: number | undefined,
): Record<string, string>;
