import type { BrowserWindow } from 'electron';
import type { FileRoots, PickedFile } from './bridge';

export declare function pick(window: BrowserWindow, options: unknown): Promise<PickedFile[]>;
export declare function saveAs(window: BrowserWindow, roots: FileRoots, path: unknown, name: unknown): Promise<boolean>;
export declare function openWithSystem(roots: FileRoots, path: unknown): Promise<void>;
