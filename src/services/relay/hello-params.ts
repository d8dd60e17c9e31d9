import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { X3dhInitMessage } from '@/services/crypto';
import type { HelloParams } from '@/services/wire/relay-codec';

/**
 * Writes the keys of a handshake into a `HELLO`, the message that begins an encrypted session. Its
 * field `spk` carries the sender's temporary key.
 */
export function helloFromInit({ ikPub, ekPub, opkPub }: X3dhInitMessage): HelloParams {
  return {
    ik: hexToBytes(ikPub),
    spk: hexToBytes(ekPub),
    ...(opkPub && { opk: hexToBytes(opkPub) }),
  };
}

export function initFromHello({ ik, spk, opk }: HelloParams): X3dhInitMessage {
  return {
    ikPub: ik ? bytesToHex(ik) : '',
    ekPub: spk ? bytesToHex(spk) : '',
    opkPub: opk?.length ? bytesToHex(opk) : null,
  };
}
