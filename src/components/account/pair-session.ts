import { deviceLabel } from '@/services/identity/device-label';
import { createPairSessionManager } from '@/services/identity/pairing/pair-session';

export { fingerprint } from '@/services/identity/pairing/pair-session';

/** The pairing code that this phone shows, or the one that it has scanned. */
export const {
  createPairSession,
  getPendingPair,
  setPendingPair,
  parseAndVerifyOffer,
  getScannedOffer,
  setScannedOffer,
} = createPairSessionManager(deviceLabel);
