import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { RatchetSession } from '@/services/crypto';

/** Returns a session as it is stored. Its keys are in hexadecimal. */
export const serializeSession = (session: RatchetSession) => ({
  dhs: {
    secretKey: bytesToHex(session.dhs.secretKey),
    publicKey: bytesToHex(session.dhs.publicKey),
  },
  dhr: session.dhr,
  rk: bytesToHex(session.rk),
  cks: session.cks && bytesToHex(session.cks),
  ckr: session.ckr && bytesToHex(session.ckr),
  ns: session.ns,
  nr: session.nr,
  pn: session.pn,
  skipped: Array.from(session.skipped, ([id, messageKey]) => [id, bytesToHex(messageKey)] as const),
  ...(session.highestSeq !== undefined && { highestSeq: session.highestSeq }),
});

export type StoredSession = ReturnType<typeof serializeSession>;

export const deserializeSession = (stored: StoredSession): RatchetSession => ({
  dhs: {
    secretKey: hexToBytes(stored.dhs.secretKey),
    publicKey: hexToBytes(stored.dhs.publicKey),
  },
  dhr: stored.dhr,
  rk: hexToBytes(stored.rk),
  cks: stored.cks ? hexToBytes(stored.cks) : null,
  ckr: stored.ckr ? hexToBytes(stored.ckr) : null,
  ns: stored.ns,
  nr: stored.nr,
  pn: stored.pn,
  skipped: new Map(stored.skipped.map(([id, messageKey]) => [id, hexToBytes(messageKey)])),
  ...(stored.highestSeq !== undefined && { highestSeq: stored.highestSeq }),
});
