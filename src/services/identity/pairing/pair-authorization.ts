import { type AcceptancePorts, createPairAcceptance } from './pair-acceptance';
import { createPairEndorsement, type EndorsementPorts } from './pair-endorsement';

/** Adds a new device to an identity. Contains the functions for both devices. */
export const createPairAuthorization = (ports: EndorsementPorts & AcceptancePorts) => ({
  ...createPairEndorsement(ports),
  ...createPairAcceptance(ports),
});
