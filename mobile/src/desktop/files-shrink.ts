const LONG_SIDE = 320;
const QUALITY = 0.7;

/** Draws a small version of a picture and returns it as the data URL of a JPEG. Runs in the page and in a worker. */
export async function shrink(source: CanvasImageSource, width: number, height: number): Promise<string> {
  const scale = Math.min(1, LONG_SIDE / Math.max(width, height));
  const canvas = new OffscreenCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
  // `willReadFrequently` makes the CPU draw. The graphics card would first have to be sent the whole picture.
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  // A JPEG has no transparency: the background would become black, and a dark drawing invisible.
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.imageSmoothingQuality = 'medium';
  context.drawImage(source, 0, 0, canvas.width, canvas.height);
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY });
  const bytes = new Uint8Array(await jpeg.arrayBuffer());
  return `data:image/jpeg;base64,${btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))}`;
}
