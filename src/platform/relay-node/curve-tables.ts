import { ed25519 } from '@noble/curves/ed25519.js';
import { secp256k1 } from '@noble/curves/secp256k1.js';

// Tables of multiples pay for those who make many keys. The node makes a few, and building the tables
// would block each start of a phone for a second.
for (const { Point } of [secp256k1, ed25519]) Point.BASE.precompute(1);
