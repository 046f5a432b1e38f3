import type { BrowserWindow } from 'electron';
import type { Shown } from './bridge';

export declare function attach(getWindow: () => BrowserWindow | null): void;
export declare function show(notification: Shown): void;
export declare function dismiss(id: string): void;
export declare function dismissAll(): void;
export declare function onClick(listener: (id: string, data: Record<string, unknown>) => void): () => void;
