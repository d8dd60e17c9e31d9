import { createTwoStepPassword, type TwoStepPorts } from './backup/two-step-password';
import { createRevocation, type RevocationPorts } from './revocation';

export type { BackupPasswordChange } from './backup/two-step-password';
export type { ReauthCredential } from './reauth';

/** What only the owner of an identity may do with it, after signing in anew. */
export const createIdentitySecurity = (ports: RevocationPorts & TwoStepPorts) => ({
  ...createRevocation(ports),
  ...createTwoStepPassword(ports),
});
