import type { MessagePayload } from '../../crypto';
import { type FormatNode, parseFormatting, URL_PATTERN } from './formatting';
import type { LinkPreview } from './payload';

const CLOSING = '.,!?;:)]}\'"»';
const BRACKETS: Readonly<Record<string, string>> = { ')': '(', ']': '[', '}': '{' };

const count = (text: string, character: string) => text.split(character).length - 1;

/** Removes punctuation that belongs to the surrounding sentence. A closing bracket stays if the link contains the matching opening one. */
export function trimLink(address: string): string {
  /** For each kind of bracket, the number of opening minus closing ones. */
  const open: Record<string, number> = {};
  let end = address.length;
  for (; end > 0 && CLOSING.includes(address.charAt(end - 1)); end--) {
    const closing = address.charAt(end - 1);
    const opening = BRACKETS[closing];
    if (!opening) continue;
    open[closing] ??= count(address, opening) - count(address, closing);
    if (open[closing] >= 0) break;
    open[closing]++;
  }
  return address.slice(0, end);
}

function collect(nodes: readonly FormatNode[], links: Set<string>): Set<string> {
  for (const node of nodes) {
    if ('children' in node) collect(node.children, links);
    else if (node.type === 'text') for (const [address] of node.text.matchAll(URL_PATTERN)) links.add(trimLink(address));
  }
  return links;
}

/** Returns the links in a message's text, without duplicates. Links in code don't count. */
export const extractLinks = (text: string): string[] => [...collect(parseFormatting(text), new Set())];

export const firstLink = (text: string): string | null => extractLinks(text)[0] ?? null;

export function hostOf(url: string): string {
  try {
    return new URL(url).host;
  } catch {
    return url;
  }
}

const TOP_LEVEL = /\.(?:[a-z]{2,}|xn--[a-z0-9-]{2,})$/i;

function hasTopLevel(url: string): boolean {
  try {
    return TOP_LEVEL.test(new URL(url).hostname);
  } catch {
    return false;
  }
}

/** Longer links get no preview. */
const MAX_URL = 2048;
const AFTER_LINK = `${CLOSING}*_~|\``;

/** Returns the first link if the user has finished typing it. */
export function completeLink(text: string): string | null {
  const link = firstLink(text);
  if (link === null || link.length > MAX_URL || !hasTopLevel(link)) return null;
  for (let at = text.indexOf(link); at >= 0;) {
    let end = at + link.length;
    while (end < text.length && AFTER_LINK.includes(text.charAt(end))) end++;
    if (end === text.length || /\s/.test(text.charAt(end))) return link;
    at = text.indexOf(link, end);
  }
  return null;
}

/** Returns the links in a message's text or caption. */
export function linksOf(payload: MessagePayload): string[] {
  if (payload.t === 'text') return extractLinks(payload.text);
  return payload.t === 'poll' ? [] : extractLinks(payload.caption ?? '');
}

const MAX_IMAGE = 60_000;
const IMAGE_HEAD = 'data:image/jpeg;base64,';
const PREVIEW_TEXTS = { title: 200, description: 300, site: 100 } as const;

const isImage = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= MAX_IMAGE &&
  value.startsWith(IMAGE_HEAD) &&
  /^[A-Za-z0-9+/]+={0,2}$/.test(value.slice(IMAGE_HEAD.length));

/**
 * Checks a link preview from the site or another member, and keeps its valid fields. Returns null if it has neither a title nor a
 * description.
 */
export function validPreview(candidate: unknown): LinkPreview | null {
  if (typeof candidate !== 'object' || candidate === null) return null;
  const { url, image, ...texts } = candidate as Record<string, unknown>;
  if (typeof url !== 'string' || url.length > MAX_URL || !/^https?:\/\//i.test(url)) return null;
  const preview: LinkPreview = { url };
  for (const [field, most] of Object.entries(PREVIEW_TEXTS) as [keyof typeof PREVIEW_TEXTS, number][]) {
    const text = texts[field];
    const kept = typeof text === 'string' ? text.trim() : '';
    if (kept) preview[field] = [...kept].slice(0, most).join('');
  }
  if (isImage(image)) preview.image = image;
  return preview.title || preview.description ? preview : null;
}
