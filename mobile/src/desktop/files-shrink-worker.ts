import { shrink } from './files-shrink';

// The page's type definitions don't include a worker's global scope.
const scope = globalThis as unknown as {
  onmessage: ((event: MessageEvent<ImageBitmapSource>) => void) | null;
  postMessage(thumb: string | null): void;
};

scope.onmessage = async ({ data }) => {
  const shrinking = createImageBitmap(data).then((bitmap) => shrink(bitmap, bitmap.width, bitmap.height).finally(() => bitmap.close()));
  scope.postMessage(await shrinking.catch(() => null));
};
