import type { FileRoots, FileStat } from './bridge';

export declare function roots(profile: string): FileRoots;
export declare function read(roots: FileRoots, path: unknown): Promise<Uint8Array>;
export declare function stat(roots: FileRoots, path: unknown): Promise<FileStat | null>;
export declare function list(roots: FileRoots, path: unknown): Promise<string[]>;
export declare function write(roots: FileRoots, folder: unknown, name: unknown, bytes: unknown): Promise<string>;
export declare function remove(roots: FileRoots, path: unknown): Promise<void>;
export declare function removeDirectory(roots: FileRoots, path: unknown): Promise<void>;
export declare function clearOpened(roots: FileRoots, keep: unknown): Promise<void>;
