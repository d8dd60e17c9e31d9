import { cutText } from './cut-text';
import { bodyOf, type Did, normalizeDid } from './did';

/** Readers for values that other people and servers choose. They give a harmless value, or undefined. */

/** The id of a group, a device or an identity without its method: 16 bytes as hex digits, in lower case. */
export const receivedId = (value: unknown): string | undefined =>
  typeof value === 'string' && /^[0-9a-f]{32}$/i.test(value) ? value.toLowerCase() : undefined;

/** An identity in its one spelling, with or without a method before. */
export function receivedDid(value: unknown): Did | undefined {
  const body = typeof value === 'string' ? receivedId(bodyOf(value)) : undefined;
  return body && normalizeDid(body);
}

/** Room for the longest name that the app takes, whatever emoji it is made of. In UTF-16 units. */
const NAME_MOST = 500;

/** As much of a text as its place can lay out. Undefined for an empty one. */
export const receivedText = (value: unknown, most = NAME_MOST): string | undefined =>
  (typeof value === 'string' && cutText(value, most)) || undefined;

/**
 * A whole number within the range, also when it comes as text. Beyond 2^53 a number and its successor are
 * the same, so whoever counts on from there never ends.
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
