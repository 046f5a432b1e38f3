/*
 * Turns the content of a demo message into the payload that gets encrypted as the message.
 * payloadOf chooses by kind: texts and polls become a payload alone, while photos, files, voice
 * and round messages go through attach, which encrypts their bytes and puts the key into the
 * payload. Photo messages, link previews and the still image of round messages share one cache of
 * pictures.
 */
import { readFile } from 'node:fs/promises';
import { type Attachment, type LinkPreview, attachmentPayload, textPayload } from '../../../mobile/src/chats/messages/payload';
import { type MessagePayload, encryptFile } from '../../../mobile/src/crypto';
import type { Content, PreviewPlan } from './chats';
import { document, recording } from './documents';
import { photograph } from './scenes';

/** A round video message of four seconds. The path starts at the repository's root, where the site is started. */
export const ROUND_FILE = 'standins/site/demo/round.mp4';

/**
 * Keyed by scene and seed, such as "hills 2", so that a picture used in several places is drawn
 * and compressed once. Callers get the same object each time and must not change its bytes.
 */
const photos = new Map<string, { bytes: Uint8Array; thumb: string; w: number; h: number }>();

function photo(scene: (Content & { kind: 'photo' })['scene'], seed: number) {
  const name = `${scene} ${seed}`;
  const made = photos.get(name);
  if (made) return made;
  const picture = photograph(scene, seed);
  // The small picture travels inside the payload as a data URL, so it is kept to a shrunken copy
  // at lower quality. `w` and `h` below still describe the full picture.
  const thumb = `data:image/jpeg;base64,${Buffer.from(picture.shrink(320).jpeg(70)).toString('base64')}`;
  const taken = { bytes: picture.jpeg(), thumb, w: picture.width, h: picture.height };
  photos.set(name, taken);
  return taken;
}

/** A link preview. In the app, the site makes it and the sender's client encrypts it with the message. */
function linkPreview(text: string, { scene, ...about }: PreviewPlan): LinkPreview {
  // The text must contain an https link, because a failed match gives null and the index then
  // throws. The link runs up to the next white space, including any punctuation right after it.
  return { url: /https:\S+/.exec(text)![0], ...about, image: photo(scene, 5).thumb };
}

/** A payload to be encrypted into a message, and the encrypted file that belongs to it. */
export type Sealable = { payload: MessagePayload; stream: Uint8Array | null };

async function attach(bytes: Uint8Array, file: Omit<Attachment, 'size' | 'key'>): Promise<Sealable> {
  const { key, stream } = await encryptFile(bytes);
  // `size` is the length of the file before encryption, not that of the stream. The encrypted
  // chunks are joined into one array.
  return { payload: attachmentPayload({ ...file, size: bytes.length, key }), stream: new Uint8Array(Buffer.concat(stream)) };
}

/**
 * Returns null for calls, secrets, updates and deleted messages, which have no payload here.
 */
export async function payloadOf(content: Content, at: number): Promise<Sealable | null> {
  switch (content.kind) {
    case 'text': {
      const { text, was, quote, author, preview } = content;
      // The earlier version gets the time of the message itself. This time is encrypted with the
      // text, so redateEdits has to open the payload again after the demo's times are shifted.
      const history = was ? [{ text: was, at }] : [];
      const payload = textPayload(text, { history, quote, preview: preview && linkPreview(text, preview) });
      return { payload: author ? { ...payload, fwd: author } : payload, stream: null };
    }
    case 'photo': {
      const { bytes, thumb, w, h } = photo(content.scene, content.seed);
      // The name follows from the seed, so it stays the same on each run: seed 2 gives
      // IMG_2074.jpg.
      const name = `IMG_${2000 + content.seed * 37}.jpg`;
      return attach(bytes, {
        name,
        type: 'image/jpeg',
        image: true,
        thumb: { thumb, w, h },
        caption: content.caption,
        album: content.album,
      });
    }
    case 'file': {
      const { type, bytes } = document(content.name);
      return attach(bytes, { name: content.name, type, image: false, caption: content.caption });
    }
    case 'voice':
      return attach(recording(content.seconds), { name: 'voice.wav', type: 'audio/wav', image: false, secs: content.seconds });
    case 'round': {
      const { thumb, w, h } = photo('hills', 2);
      return attach(await readFile(ROUND_FILE), {
        name: 'round.mp4',
        type: 'video/mp4',
        image: false,
        thumb: { thumb, w, h },
        secs: 4,
        round: true,
      });
    }
    case 'poll':
      return { payload: { t: 'poll', question: content.question, options: content.options, multiple: content.multiple }, stream: null };
    default:
      return null;
  }
}
