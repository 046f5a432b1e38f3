import { createContext, use, useEffect, useRef, useSyncExternalStore, type ReactNode } from 'react';
import { avatarLink, subscribeAvatars, loadAvatar, type AvatarId, type Downloads } from './avatar-cache';
import { View } from './kit';
import { useTheme } from './theme';

/** The colours of each gradient, from top left to bottom right. */
export const AVATAR_GRADIENTS = [
  ['#5D9AF1', '#8453D6'],
  ['#44B985', '#2A9270'],
  ['#FF9864', '#E15F76'],
  ['#6FC3E8', '#3A86C8'],
  ['#E8A23B', '#C86A1E'],
  ['#E07AA8', '#B04A8A'],
  ['#8E9AAF', '#5C677D'],
] as const;

/** The same name or id always gets the same colours, on every device: 32-bit FNV-1a over the code points. */
export function gradientFor(seed: string | number): (typeof AVATAR_GRADIENTS)[number] {
  let hash = 2166136261;
  for (const character of String(seed)) hash = Math.imul(hash ^ character.codePointAt(0)!, 16777619) >>> 0;
  return AVATAR_GRADIENTS[hash % AVATAR_GRADIENTS.length]!;
}

const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });
/** A plain letter or digit at the start, without a combining mark. */
const PLAIN = /^[\da-zа-яґєії](?=[\da-zа-яґєії]|$)/i;
/** Uses the segmenter only where needed: it takes longer than the rest of a list row. */
const first = (word: string) => PLAIN.exec(word)?.[0] ?? characters.segment(word)[Symbol.iterator]().next().value?.segment ?? '';

/** The first letters of the first two words; the first character of a name without letters. */
export function initialsOf(name: string): string {
  const words = name.match(/[\p{L}\p{N}][^\s]*/gu) ?? [name.trim()];
  return words.slice(0, 2).map(first).join('').toLocaleUpperCase();
}

/** Downloads the avatars. Provided by the app's root. */
export const AvatarSource = createContext<Downloads | null>(null);

/** The avatar's object URL, or an empty string until it is loaded. */
export function useAvatarSource(id: AvatarId): string {
  const api = use(AvatarSource);
  const shown = useRef({ id, link: '' });
  // A picture on screen stays even if the cache has dropped it: loading it again would drop another one, in an endless loop.
  const link = useSyncExternalStore(subscribeAvatars, () => avatarLink(id) || (shown.current.id === id ? shown.current.link : ''));
  useEffect(() => {
    shown.current = { id, link };
    if (api && (!link || avatarLink(id))) void loadAvatar(api, id);
  });
  return link;
}

export interface AvatarProps {
  photo: AvatarId | null;
  name: string;
  /** Selects the colours; defaults to the name. */
  seed?: string | number;
  size?: number;
  /** Drawn over the circle; sets its own position. */
  mark?: ReactNode;
}

/** The round picture of a person or chat. Hidden from screen readers, as the name is always beside it. */
export function Avatar({ photo, name, seed = name, size = 48, mark }: AvatarProps) {
  return (
    <View style={{ flex: 'none', width: size, height: size }}>
      <View aria-hidden style={{ width: size, height: size, borderRadius: '50%', overflow: 'hidden' }}>
        {photo === null ? <Initials name={name} seed={seed} size={size} /> : <Photo id={photo} size={size} />}
      </View>
      {mark}
    </View>
  );
}

function Photo({ id, size }: { id: AvatarId; size: number }) {
  const link = useAvatarSource(id);
  return link ? <img src={link} alt="" draggable={false} style={{ width: size, height: size, objectFit: 'cover' }} /> : null;
}

function Initials({ name, seed, size }: { name: string; seed: string | number; size: number }) {
  const { onAccent } = useTheme();
  const [from, to] = gradientFor(seed);
  return (
    <View
      data-testid="avatar-gradient"
      style={{
        flex: 1,
        alignItems: 'center',
        justifyContent: 'center',
        backgroundImage: `linear-gradient(135deg, ${from}, ${to})`,
        color: onAccent,
        fontSize: Math.round(0.33 * size),
        fontWeight: 800,
        lineHeight: 1,
        userSelect: 'none',
      }}
    >
      {initialsOf(name)}
    </View>
  );
}
