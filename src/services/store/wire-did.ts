import { bodyOf, type Did } from '@/lib/did';
import { receivedDid } from '@/lib/received-values';
import { b64ToHex, hexToB64 } from './bytes';

/** The form in which requests name an identity: the hex digits of the DID, in base64. */
export const wireDid = (did: string): string => hexToB64(bodyOf(did));

/** Undefined if the store's answer names no identity there. */
export const didFrom = (wire = ''): Did | undefined => receivedDid(b64ToHex(wire));

/** The identities in a store's list. Anything else in it is left out. */
export const didsFrom = (list: readonly string[] = []): Did[] =>
  list.flatMap((wire) => didFrom(wire) ?? []);
