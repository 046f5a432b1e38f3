import type { StoreRead } from './bridge';

export declare function get(scope: unknown, key: unknown, auth?: unknown): Promise<StoreRead>;
export declare function set(scope: unknown, key: unknown, value: unknown, options?: { auth: true }): Promise<void>;
export declare function remove(scope: unknown, key: unknown): Promise<void>;
