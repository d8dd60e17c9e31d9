/** Readers for values that other people and servers choose. They give a harmless value, or undefined. */

/** The id of a group, a device or an identity without its method: 16 bytes as hex digits, in lower case. */
export const receivedId = (value: unknown): string | undefined =>
  typeof value === 'string' && /^[0-9a-f]{32}$/i.test(value) ? value.toLowerCase() : undefined;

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
