import type { Grant } from './account-keys';
import { utf8Decode } from './utf8';

// Other devices created the JSON that these functions read, so it may contain anything.

export const parseJson = (bytes: Uint8Array): unknown => JSON.parse(utf8Decode(bytes));

/** Returns only the named fields, in this order. Undefined if one is missing or not a text. */
export function pickTexts<Field extends string>(
  value: unknown,
  fields: readonly Field[],
): Record<Field, string> | undefined {
  const record = (value ?? {}) as Partial<Record<Field, unknown>>;
  const entries = fields.map((field) => [field, record[field]] as const);
  if (!entries.every(([, text]) => typeof text === 'string')) return undefined;
  return Object.fromEntries(entries) as Record<Field, string>;
}

export const parseGrant = (value: unknown): Grant | undefined =>
  pickTexts(value, ['signerPub', 'did', 'sigAcctIK']);
