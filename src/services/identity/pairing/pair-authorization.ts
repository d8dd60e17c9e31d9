import { type AcceptancePorts, createPairAcceptance } from './pair-acceptance';
import { createPairEndorsement, type EndorsementPorts } from './pair-endorsement';

export type { PairWalletMeta } from './pair-endorsement';
export { recoverySigningBytes } from './pair-recovery-key';

/** Adds a new device to an identity. Contains the functions for both devices. */
export const createPairAuthorization = (ports: EndorsementPorts & AcceptancePorts) => ({
  ...createPairEndorsement(ports),
  ...createPairAcceptance(ports),
});
