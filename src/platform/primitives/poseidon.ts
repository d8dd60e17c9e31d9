import { Field } from '@noble/curves/abstract/modular.js';
import {
  poseidon as createPermutation,
  grainGenConstants,
} from '@noble/curves/abstract/poseidon.js';

/** The order of BN254's scalar field, in which the login circuits compute. */
export const BN254_FIELD_PRIME =
  21888242871839275222246405745257275088548364400416034343698204186575808495617n;

/** As circomlib has them, for 1 input and more. */
const PARTIAL_ROUNDS = [56, 57, 56, 60, 60, 63, 64, 63, 60, 66, 60, 65, 70, 60, 64, 68];

type Permutation = ReturnType<typeof createPermutation>;

const permutations = new Map<number, Permutation>();

export function poseidon(inputs: bigint[]): bigint {
  const permute = permutations.get(inputs.length) ?? permutationFor(inputs.length);
  permutations.set(inputs.length, permute);
  return permute([0n, ...inputs])[0] as bigint;
}

/** Works its constants out, which takes some 20 ms: as tables they are half a megabyte. */
function permutationFor(count: number): Permutation {
  const roundsPartial = PARTIAL_ROUNDS[count - 1];
  if (!roundsPartial) throw new RangeError(`There is no Poseidon hash of ${count} inputs`);
  const Fp = Field(BN254_FIELD_PRIME);
  const options = { Fp, t: count + 1, roundsFull: 8, roundsPartial, sboxPower: 5 };
  return createPermutation({ ...options, ...grainGenConstants(options) });
}
