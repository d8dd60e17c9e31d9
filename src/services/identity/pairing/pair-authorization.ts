import { type AcceptancePorts, createPairAcceptance } from './pair-acceptance';
import { createPairEndorsement, type EndorsementPorts } from './pair-endorsement';

export type { PairWalletMeta } from './pair-endorsement';
export { recoverySigningBytes } from './pair-recovery-key';

/** Both ends of letting a new device into an identity. */
export const createPairAuthorization = (ports: EndorsementPorts & AcceptancePorts) => ({
  ...createPairEndorsement(ports),
  ...createPairAcceptance(ports),
});
