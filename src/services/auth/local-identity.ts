import { deviceSessionForDid, saveDeviceSession } from '@/services/e2ee/device-session';
import { storeGetAccountIK } from '@/services/store/account-calls';
import { listAccounts } from '@/state/accounts';
import { authSnapshot } from '@/state/chats';
import { createLocalIdentity } from './create-local-identity';

export const { liveLocalIdentity, reactivateSignedInDevice } = createLocalIdentity({
  listAccounts,
  signedInDid() {
    const { loggedIn, did } = authSnapshot();
    return loggedIn ? did : null;
  },
  deviceSessionForDid,
  saveDeviceSession,
  storeGetAccountIK,
});
