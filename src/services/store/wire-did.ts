import { bodyOf, type Did } from '@/lib/did';
import { b64ToHex, hexToB64 } from './bytes';

/** As requests name an identity: the digits alone, in base64. */
export const wireDid = (did: Did): string => hexToB64(bodyOf(did));

export const didFrom = (wire = ''): Did => `did:zq:${b64ToHex(wire)}`;
