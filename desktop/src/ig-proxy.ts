import type { ProxyResponse } from './bridge';

export declare function request(request: unknown): Promise<ProxyResponse>;
