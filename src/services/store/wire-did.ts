import { bodyOf, type Did, normalizeDid } from '@/lib/did';
import { b64ToHex, hexToB64 } from './bytes';

/** The form in which requests name an identity: the hex digits of the DID, in base64. */
export const wireDid = (did: Did): string => hexToB64(bodyOf(did));

export const didFrom = (wire = ''): Did => normalizeDid(b64ToHex(wire));
