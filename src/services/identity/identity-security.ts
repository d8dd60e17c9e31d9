import { createTwoStepPassword, type TwoStepPorts } from './backup/two-step-password';
import { createRevocation, type RevocationPorts } from './revocation';

export type { BackupPasswordChange } from './backup/two-step-password';
export type { ReauthCredential } from './reauth';

/** Operations that require the user to sign in again. */
export const createIdentitySecurity = (ports: RevocationPorts & TwoStepPorts) => ({
  ...createRevocation(ports),
  ...createTwoStepPassword(ports),
});
