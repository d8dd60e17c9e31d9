import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { canonicalDid, type Did } from '@/lib/did';

/** Makes a DID from a short name. Two different names give two different DIDs. */
export const didNamed = (name: string): Did =>
  canonicalDid(bytesToHex(utf8ToBytes(name)).padEnd(32, '0'));
