import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { notifyRemoval } from '@/services/account/pref-notice';
import { cacheRemarkPdk, storeRemarkPdk } from '@/services/account/remark-key';
import { syncWalletCreationChain } from '@/services/account/wallet-identity';
import * as devices from '@/services/e2ee/device-session';
import { installTagB64 } from '@/services/e2ee/install-tag';
import { releaseUsername } from '@/services/name/name-gateway';
import * as store from '@/services/store/account-calls';
import { getPasswordHint, putPasswordHint } from './backup/password-hint';
import { createRecovery } from './backup/recovery';
import { createDeviceEnrollment } from './device-enrollment';
import { deviceFormFactor, deviceLabel } from './device-label';
import { createIdentitySecurity } from './identity-security';
import { createPairAuthorization } from './pairing/pair-authorization';
import { prove } from './prover-client';
import { createRegistration } from './registration/registration';

export { toHex } from '@/services/store/bytes';
export { walletLoginMessage } from './wallet-login-message';
export { buildProveInput, prepareZkMaterial } from './zk-material';

/** The functions that the factories below need. Each factory picks those that its ports name. */
const neighbours = {
  ...store,
  ...devices,
  prove,
  getPasswordHint,
  putPasswordHint,
  deviceLabel,
  deviceFormFactor,
  installTagB64,
  cacheRemarkPdk,
  storeRemarkPdk,
  syncWalletCreationChain,
  releaseUsername,
  notifyRemoval,
  serverTimeNow,
  t,
};

const enrollment = createDeviceEnrollment(neighbours);
const recovery = createRecovery({ ...neighbours, ...enrollment });

export const { registerWithZkProof, registerWalletWithProof } = createRegistration({
  ...neighbours,
  ...enrollment,
  ...recovery,
});

export const {
  NeedPasswordError,
  recoverOidcIdentity,
  recoverWalletIdentity,
  recoverOidcSession,
  recoverWalletSession,
  buildStoreWriteGating,
} = recovery;

export const { revokeDid, fetchPasswordHint, rekeyBackup, revokeDevice } = createIdentitySecurity({
  ...neighbours,
  ...enrollment,
  ...recovery,
});

export const { endorseDeviceOidc, endorseDeviceWallet, acceptPairGrant } = createPairAuthorization({
  ...neighbours,
  ...recovery,
});
