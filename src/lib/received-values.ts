import { cutText } from './cut-text';

/**
 * The functions in this file read values that other people or servers have chosen. They return a
 * harmless value or `undefined`.
 */

declare const thing: unique symbol;

/**
 * The name of a message, a person or another thing, whose form has been checked. Only the functions
 * in this file make one, so the compiler refuses a text that nobody has read.
 */
export type Name<Thing extends string> = string & { readonly [thing]: Thing };

/**
 * Any text but a `Name`. The compiler refuses to take a name for one, or to compare the two, so that
 * nobody mistakes a whole DID for its digits.
 */
export type NotAName = string & { readonly length: number; readonly [thing]?: never };

/**
 * The id of a group, a device or an identity: 16 bytes as lower-case hex digits, without "did:zq:".
 */
export const receivedId = (value: unknown): string | undefined =>
  typeof value === 'string' && /^[0-9a-f]{32}$/i.test(value) ? value.toLowerCase() : undefined;

/** What stands before the hex digits of a DID. Older ones name another method than "zq". */
export const DID_PREFIX = /^did:[a-z]+:/i;

/**
 * A DID in its standard spelling. The received one may lack its prefix, and have dashes and capital
 * letters.
 */
export function receivedDid(value: unknown): Name<'identity'> | undefined {
  if (typeof value !== 'string') return undefined;
  const body = receivedId(value.trim().replace(DID_PREFIX, '').replaceAll('-', ''));
  return body === undefined ? undefined : (`did:zq:${body}` as Name<'identity'>);
}

/** The DIDs in a list. Anything else in it is left out. */
export const receivedDids = (list: unknown): Name<'identity'>[] =>
  Array.isArray(list) ? list.flatMap((each) => receivedDid(each) ?? []) : [];

/**
 * Stands where there is no identity, such as the peer of a group's chat. It is an empty text, so
 * `if (did)` tells it from all others.
 */
export const NOBODY = '' as Name<'identity'>;

/**
 * In UTF-16 units. This is enough for the longest name that the app accepts, even if it consists of
 * emoji.
 */
const NAME_MOST = 500;

/** Cuts a text to at most `most` UTF-16 units. `undefined` if the text is empty. */
export const receivedText = (value: unknown, most = NAME_MOST): string | undefined =>
  (typeof value === 'string' && cutText(value, most)) || undefined;

/**
 * A whole number within the range, which may also be received as text. Numbers beyond 2^53 are
 * refused: adding 1 doesn't change them, so a loop that counts from there would never end.
 */
export function receivedInteger(
  value: unknown,
  { least = 0, most = Number.MAX_SAFE_INTEGER } = {},
): number | undefined {
  const number = typeof value === 'string' && /^-?\d{1,16}$/.test(value) ? Number(value) : value;
  return Number.isSafeInteger(number) && Number(number) >= least && Number(number) <= most
    ? Number(number)
    : undefined;
}

/**
 * The names that messages have, see `MessageRowId`. In private groups, the sender's signing key of
 * 64 digits takes the place of the device.
 */
const MESSAGE_NAMES = [
  /^(?:[0-9a-f]{32}){1,2}:\d{1,16}(?:~[0-9a-f]{64})?$/,
  /^call:[\w-]{1,64}$/,
  /^[a-z][0-9a-z]{1,16}-\d{1,16}$/,
];

/** The name by which somebody else, or an address, refers to a message. */
export const receivedMessageName = (value: unknown): Name<'message'> | undefined =>
  typeof value === 'string' && MESSAGE_NAMES.some((form) => form.test(value))
    ? (value as Name<'message'>)
    : undefined;

/**
 * The name of a message in this device's database, or one that this device gives a message itself.
 * Any text is taken, because a message must not get lost if an older version of the app has named
 * it in another way. So it is never used for what others have sent.
 */
export const storedMessageName = (name: string): Name<'message'> => name as Name<'message'>;
