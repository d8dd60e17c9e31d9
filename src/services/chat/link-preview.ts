import { cutText } from '@/lib/cut-text';
import { DIRECTION_MARKS } from '@/lib/direction-marks';
import { linkifySegments, parseUrl, webAddress } from '@/lib/linkify';
import { receivedInteger, receivedText } from '@/lib/received-values';
import { type FrameMediaRef, validThumbnail } from './codecs/media-items';

export const FETCH_TIMEOUT_MS = 5000;
/**
 * The part of a page that is read, in characters. The tags for a preview stand at its beginning.
 */
export const FETCH_MAX_BYTES = 65_536;
const URL_MAX = 8000;
export const TITLE_MAX = 100;
export const DESC_MAX = 200;
export const IMAGE_MAX_BYTES = 300 * 1024;

/** The card that shows the first link of a message. */
export interface LinkPreview {
  url: string;
  title?: string;
  desc?: string;
  siteName?: string;
  image?: FrameMediaRef;
  w?: number;
  h?: number;
}

/**
 * Checks a preview from a message. Only web addresses are accepted, because opening any other could
 * run a stranger's script.
 */
export function receivedPreview(value: unknown): LinkPreview | undefined {
  const { url, image, ...details } = Object(value) as Record<string, unknown>;
  if (typeof url !== 'string' || !/^https?:\/\//i.test(url) || url.length > URL_MAX)
    return undefined;
  const title = receivedText(details.title, TITLE_MAX);
  const desc = receivedText(details.desc, DESC_MAX);
  const siteName = receivedText(details.siteName, TITLE_MAX);
  const [w, h] = [details.w, details.h].map((side) => receivedInteger(side, { least: 1 }));
  return {
    url: url.replace(DIRECTION_MARKS, ''),
    ...(title && { title }),
    ...(desc && { desc }),
    ...(siteName && { siteName }),
    // Everybody who sees the message downloads this picture, so its size is limited.
    ...(validThumbnail(image) && { image }),
    ...(w && { w }),
    ...(h && { h }),
  };
}

export const firstUrl = (text: string): string | null =>
  linkifySegments(text).find(({ url }) => url)?.url ?? null;

/** The host name as shown to people, without "www.". Empty if the text is no address. */
export const displayHost = (url: string): string =>
  (parseUrl(url)?.host ?? '').replace(/^www\./i, '');

/** Reads the title, description and site name that a page declares. */
export function parseOgTags(html: string, url: string): LinkPreview {
  const meta = readMetaTags(html);
  const title = readable(meta('og:title') || titleOf(html));
  const desc = readable(meta('og:description') || meta('description'));
  const siteName = readable(meta('og:site_name')) || displayHost(url);
  return {
    url,
    ...(title && { title: shorten(title, TITLE_MAX) }),
    ...(desc && { desc: shorten(desc, DESC_MAX) }),
    ...(siteName && { siteName: shorten(siteName, TITLE_MAX) }),
  };
}

/** Returns an empty text if the page's character encoding couldn't be decoded. */
const readable = (text: string): string => (text.includes('\ufffd') ? '' : text);

export function ogImageUrl(html: string, pageUrl: string): string | null {
  const image = readMetaTags(html)('og:image');
  return image ? webAddress(decodeEntities(image), pageUrl) : null;
}

export const isPreviewWorthSending = ({ title, desc, image }: LinkPreview): boolean =>
  !!(title || desc || image);

// Pages come from strangers, so each pattern below must run in linear time, whatever they contain.
const META_TAG = /<meta\s((?:[^<>"']|"[^"]*"|'[^']*')*)>/gi;
const ATTRIBUTE = /(?<![^\s"'=/])([^\s"'=/]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

/**
 * Returns a function that reads a property of a web page, such as "og:title", from its `<meta>`
 * tags. Tags that name the property before its content take precedence.
 */
function readMetaTags(html: string): (property: string) => string {
  const tags = [...html.matchAll(META_TAG)].map(([, inner = '']) => {
    const attributes = [...inner.matchAll(ATTRIBUTE)].map(
      ([, name = '', double, single]) => [name.toLowerCase(), double ?? single ?? ''] as const,
    );
    const contentAt = attributes.findIndex(([name]) => name === 'content');
    const content = attributes[contentAt]?.[1];
    const properties = attributes.flatMap(([name, value], index) =>
      name === 'property' || name === 'name'
        ? [{ value: value.toLowerCase(), isFirst: index < contentAt }]
        : [],
    );
    return { content, properties };
  });

  return (property) => {
    const find = (isFirst: boolean) =>
      tags.find(
        ({ content, properties }) =>
          content !== undefined &&
          properties.some((entry) => entry.value === property && entry.isFirst === isFirst),
      );
    return (find(true) ?? find(false))?.content?.trim() ?? '';
  };
}

function titleOf(html: string): string {
  const start = /<title(?:\s[^<>]*)?>/i.exec(html);
  const rest = start ? html.slice(start.index + start[0].length) : '';
  const end = rest.search(/<\/title/i);
  return end < 0 ? '' : rest.slice(0, end).trim();
}

const ENTITIES: readonly [RegExp, string][] = [
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
  [/&quot;/g, '"'],
  [/&apos;/g, "'"],
  [/&nbsp;/g, ' '],
];

/** "&amp;" must be replaced last: "&amp;lt;" stands for the text "&lt;". */
const decodeEntities = (text: string): string =>
  ENTITIES.reduce((decoded, [entity, character]) => decoded.replace(entity, character), text)
    .replace(/&#(x[\da-f]+|\d+);/gi, (entity, digits) => {
      const code = Number(`0${digits}`);
      return code <= 0x10ffff ? String.fromCodePoint(code) : entity;
    })
    .replace(/&amp;/g, '&');

const shorten = (text: string, max: number): string => cutText(decodeEntities(text), max);
