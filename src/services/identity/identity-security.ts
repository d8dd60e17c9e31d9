import { createRevocation, type RevocationPorts } from './revocation';
import { createTwoStepPassword, type TwoStepPorts } from './two-step-password';

export type { ReauthCredential } from './reauth';
export type { BackupPasswordChange } from './two-step-password';

/** What only the owner of an identity may do with it, after signing in anew. */
export const createIdentitySecurity = (ports: RevocationPorts & TwoStepPorts) => ({
  ...createRevocation(ports),
  ...createTwoStepPassword(ports),
});
