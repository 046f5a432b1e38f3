import type { WebContents } from 'electron';
import type { FileRoots } from './bridge';

export declare function handleLocalFile(request: Request, roots: FileRoots): Promise<Response>;
export declare function fromMainFrame(
  details: { webContentsId?: number | undefined; frame?: unknown },
  contents: WebContents | null,
): boolean;
