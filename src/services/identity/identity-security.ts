import { createTwoStepPassword, type TwoStepPorts } from './backup/two-step-password';
import { createRevocation, type RevocationPorts } from './revocation';

export type { BackupPasswordChange } from './backup/two-step-password';
export type { ReauthCredential } from './reauth';

/** Operations such as removing a device, before which the user has to sign in again. */
export const createIdentitySecurity = (ports: RevocationPorts & TwoStepPorts) => ({
  ...createRevocation(ports),
  ...createTwoStepPassword(ports),
});
