import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { utf8Decode } from '@/services/crypto/utf8';
import { Writer } from './wire-io';

type Random = (below: number) => number;

export type Damage = (input: Uint8Array, random: Random) => Uint8Array;

export interface Decoder {
  name: string;
  read(input: Uint8Array): unknown;
  good: Uint8Array[];
  /** Whether the decoder may throw this error. Without the function, it may throw none. */
  refuses?(error: unknown): boolean;
  /**
   * A way to damage this format, in addition to the general ones. The default, `nest`, suits
   * Protocol Buffers.
   */
  change?: Damage;
}

/**
 * Accepts all errors except those that point to a bug: a stack overflow or a `TypeError`. Only
 * crypto functions may throw a `TypeError`, for a key of the wrong length.
 */
export const refusesSomehow = (error: unknown) =>
  error instanceof Error &&
  !/call stack/.test(error.message) &&
  (!(error instanceof TypeError) || /^invalid \w+ length$/.test(error.message));

/**
 * Damages the input at random, with `change` or one of the functions below. The same round always
 * gives the same damage.
 */
export function damageOf(
  round: number,
  original: Uint8Array,
  change: Damage,
): { input: Uint8Array; name: string } {
  const random = randomFrom(round);
  const damage = [truncate, replace, insertLongNumber, repeat, change][random(5)] ?? truncate;
  return { input: damage(original, random), name: damage.name };
}

const truncate = (input: Uint8Array, random: Random): Uint8Array =>
  input.slice(0, random(input.length));

const replace = (input: Uint8Array, random: Random): Uint8Array =>
  input.with(random(input.length), random(256));

/** Inserts a number that, read as a length, announces far more bytes than there are. */
function insertLongNumber(input: Uint8Array, random: Random): Uint8Array {
  const at = random(input.length);
  const number = hexToBytes(
    ['ffffffff0f', 'ffffffffffffffff7f', 'ff'.repeat(5000)][random(3)] ?? '',
  );
  return concatBytes(input.slice(0, at), number, input.slice(at));
}

const repeat = (input: Uint8Array, random: Random): Uint8Array =>
  concatBytes(...Array.from({ length: 1 + random(500) }, () => input));

/** Puts the message into one of its own fields, again and again. */
export function nest(input: Uint8Array, random: Random): Uint8Array {
  const field = 1 + random(15);
  let nested = input;
  for (let depth = random(300); depth > 0; depth -= 1) {
    nested = new Writer().bytes(field, nested).finish();
  }
  return nested;
}

/** Damages JSON by replacing one of its values with an unexpected one, such as null. */
export function changeJson(input: Uint8Array, random: Random): Uint8Array {
  const others = ['null', '-1', '1e999', '0.5', '""', '[]', '{}', 'true', '{"toString":1}'];
  others.push('['.repeat(5000) + ']'.repeat(5000));
  const other = others[random(others.length)] ?? '';
  const values = /(?<=[:[,])("[^"]*"|[\d.]+|true|false)(?=[,}\]])/g;
  const text = utf8Decode(input);
  let place = random(text.match(values)?.length ?? 1);
  return utf8ToBytes(text.replace(values, (value) => (place-- === 0 ? other : value)));
}

/** A random number generator that gives the same numbers for the same seed. */
function randomFrom(seed: number): Random {
  let state = Math.imul(seed + 1, 0x9e3779b1);
  return (below) => {
    state = Math.imul(state ^ (state >>> 15), 0x85ebca6b) + 0x6d2b79f5;
    return ((state ^ (state >>> 13)) >>> 0) % below;
  };
}
