/** The media streams that call screens show, by their preview URL: "stream:" and the stream's id. */
const streams = new Map<string, MediaStream>();

export function showStream(stream: MediaStream): string {
  const url = `stream:${stream.id}`;
  streams.set(url, stream);
  return url;
}

export const hideStream = (url: string): void => void streams.delete(url);
export const hideStreams = (): void => streams.clear();
export const streamFor = (previewUrl: string): MediaStream | null => streams.get(previewUrl) ?? null;
