/**
 * Generates the constants of the hash functions for signing in, which are used for the nonce, the
 * sign-in token's claims and the identity.
 */
import { writeFileSync } from 'node:fs';
import { workOutConstants, writeConstants } from '../src/platform/primitives/poseidon.ts';

const COUNTS = [4, 5, 12];
const FILE = new URL('../src/platform/primitives/poseidon-constants.ts', import.meta.url);

const lines = COUNTS.map((count) => `  ${count}: '${writeConstants(workOutConstants(count))}',\n`);
writeFileSync(
  FILE,
  `/** By number of inputs. Written by scripts/generate-poseidon.ts. */
export const CONSTANTS: Readonly<Record<number, string>> = {
${lines.join('')}};
`,
);
