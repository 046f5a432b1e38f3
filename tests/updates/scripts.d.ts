// The build scripts are plain JavaScript.
declare module '*/pack.js' {
  export function pack(run: {
    root: string;
    output: string;
    platform: 'darwin' | 'win32' | 'linux';
    archs: ('x64' | 'arm64')[];
    targets: string[];
    config?: object;
  }): Promise<void>;
}
declare module '*/archiver.js' {
  export function archiver(): string;
}
declare module '*/download-page.js' {
  export function downloadPage(version: string, files: Record<string, { size: number }>): Record<string, string>;
}
declare module '*/publish.js' {
  export function publish(release: { root: string; target?: string; key?: string; warn?: (text: string) => void }): Promise<string>;
}
declare module '*/update-key.js' {
  import type { KeyObject } from 'node:crypto';
  export function privateKey(file: string): KeyObject;
  export function publicKeyOf(key: KeyObject): string;
}
declare module '*/rolldown.config.js' {
  import type { InputOptions, OutputOptions } from 'rolldown';
  export const shellBuilds: (InputOptions & { output: OutputOptions })[];
}
declare module '*/runtime-folder.js' {
  export function runtimeFolder(platform: string, folder: string): string;
}
declare module '*/packer.js' {
  export const packer: { linux: { files: (string | object)[] } };
}
declare module '*/stand-in.js' {
  export function standIn(platform: string): object;
}
