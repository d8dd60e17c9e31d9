import { ed25519 } from '@noble/curves/ed25519.js';
import { secp256k1 } from '@noble/curves/secp256k1.js';

// Turns off the curves' precomputed tables, which are worthwhile only for many keys. The relay node
// creates few, and computing the tables would block a phone for a second at each start.
for (const { Point } of [secp256k1, ed25519]) Point.BASE.precompute(1);
