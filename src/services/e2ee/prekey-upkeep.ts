import { createOneTimePrekeys, type OneTimePrekeyPorts } from './one-time-prekeys';
import type { PrekeyStore } from './prekey-store';
import { createSignedPrekey, type SignedPrekeyPorts } from './signed-prekey';

export type PrekeyPorts = OneTimePrekeyPorts & SignedPrekeyPorts;

/**
 * Keeps the server stocked with the keys by which others begin to talk to this device. Secrets are
 * stored before the server learns of their public halves, and stay afterwards.
 */
export const createPrekeyUpkeep = (ports: PrekeyPorts, store: PrekeyStore) => ({
  ...createOneTimePrekeys(ports, store),
  ...createSignedPrekey(ports, store),
});
