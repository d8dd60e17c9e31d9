import { Field } from '@noble/curves/abstract/modular.js';
import {
  poseidon as createPermutation,
  grainGenConstants,
} from '@noble/curves/abstract/poseidon.js';

/**
 * The order of BN254's scalar field, in which the zero-knowledge circuits for sign-in calculate.
 */
export const BN254_FIELD_PRIME =
  21888242871839275222246405745257275088548364400416034343698204186575808495617n;

/** The number of partial rounds for 1, 2 and more inputs, as circomlib defines them. */
const PARTIAL_ROUNDS = [56, 57, 56, 60, 60, 63, 64, 63, 60, 66, 60, 65, 70, 60, 64, 68];
const HEX_DIGITS = 64;

type Permutation = ReturnType<typeof createPermutation>;
type Constants = ReturnType<typeof grainGenConstants>;

const permutations = new Map<number, Permutation>();

export function poseidon(inputs: bigint[]): bigint {
  const { length } = inputs;
  const permute = permutations.get(length) ?? permutationOf(length, workOutConstants(length));
  permutations.set(length, permute);
  return permute([0n, ...inputs])[0] as bigint;
}

/**
 * Loads the constants that are needed to sign in. Computing them would block a phone for more than
 * a second. All constants would take 0.8 megabytes, so only these are stored.
 */
export async function preparePoseidon(): Promise<void> {
  const { CONSTANTS } = await import('./poseidon-constants');
  for (const [name, hex] of Object.entries(CONSTANTS)) {
    const count = Number(name);
    if (permutations.has(count)) continue;
    permutations.set(count, permutationOf(count, readConstants(hex, count + 1)));
  }
}

export const workOutConstants = (count: number): Constants => grainGenConstants(optionsOf(count));

const permutationOf = (count: number, constants: Constants): Permutation =>
  createPermutation({ ...optionsOf(count), ...constants });

function optionsOf(count: number) {
  const roundsPartial = PARTIAL_ROUNDS[count - 1];
  if (!roundsPartial) throw new RangeError(`There is no Poseidon hash of ${count} inputs`);
  const Fp = Field(BN254_FIELD_PRIME);
  return { Fp, t: count + 1, roundsFull: 8, roundsPartial, sboxPower: 5 };
}

/** The constants of each round, then the matrix, both in rows of `t` numbers. */
function readConstants(hex: string, t: number): Constants {
  const rows = Array.from({ length: hex.length / HEX_DIGITS / t }, (_, row) =>
    Array.from({ length: t }, (_, column) => {
      const start = (row * t + column) * HEX_DIGITS;
      return BigInt(`0x${hex.slice(start, start + HEX_DIGITS)}`);
    }),
  );
  return { roundConstants: rows.slice(0, -t), mds: rows.slice(-t) };
}

export const writeConstants = ({ roundConstants, mds }: Constants): string =>
  [...roundConstants, ...mds]
    .flat()
    .map((number) => number.toString(16).padStart(HEX_DIGITS, '0'))
    .join('');
