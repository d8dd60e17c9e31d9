import { createOneTimePrekeys, type OneTimePrekeyPorts } from './one-time-prekeys';
import type { PrekeyStore } from './prekey-store';
import { createSignedPrekey, type SignedPrekeyPorts } from './signed-prekey';

export type PrekeyPorts = OneTimePrekeyPorts & SignedPrekeyPorts;

/**
 * Keeps the server supplied with the prekeys that others need to start a session with this device.
 * Secret keys are stored before their public keys are uploaded, because others may use those at
 * once.
 */
export const createPrekeyUpkeep = (ports: PrekeyPorts, store: PrekeyStore) => ({
  ...createOneTimePrekeys(ports, store),
  ...createSignedPrekey(ports, store),
});
