import type { poseidon1 } from 'poseidon-lite';

/** The package has a function for each number of inputs. */
export function poseidonFor(
  count: number,
  hashes: Partial<Record<string, typeof poseidon1>>,
): typeof poseidon1 {
  const hash = hashes[`poseidon${count}`];
  if (!hash) throw new RangeError(`There is no Poseidon hash of ${count} inputs`);
  return hash;
}
