import { useSyncExternalStore } from 'react';
import { isClockRejection, noteClockRejection, serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { withSessionLock } from '@/services/relay/session-lock';
import * as store from '@/services/store/account-calls';
import { setPresenceViewer } from '@/services/store/peer-presence';
import { identityContext } from '@/state/identity-context';
import * as persist from '@/state/persist';
import { createDeviceSession } from './create-device-session';
import { installTagB64 } from './install-tag';
import { keyDiagnostic } from './key-diagnostics';
import { setLocalSessionTag } from './ratchet-store';

export {
  type DeviceSession,
  type SelfDeviceState,
  sessionAuthorizes,
} from './create-device-session';

export const {
  loadDeviceSession,
  saveDeviceSession,
  deviceSessionForDid,
  hasDeviceSession,
  isDeviceOfThisInstallation,
  isDeviceSessionMissing,
  activateDeviceSession,
  activateLate,
  deactivateDeviceSession,
  clearDeviceSession,
  clearDeviceSessionForDid,
  suspendDeviceSessionForDid,
  recoverSuspendedDevice,
  isRecoveredSession,
  selfDeviceState,
  subscribeDeviceSessionEpoch,
  deviceSessionEpoch,
  subscribeDeviceSessionSaved,
  publishDevice,
  keepRegistration,
  retryPendingPublish,
  publishAgain,
  refreshDeviceActive,
  topUpOpksIfNeeded,
  replenishOpks,
  replaceOpksOnce,
  rotateSpk,
  maybeRotateSpk,
} = createDeviceSession({
  kvGet: persist.kvGet,
  kvSet: persist.kvSet,
  kvRemove: persist.kvRemove,
  secureGet: persist.vitalSecrets.get,
  secureSet: persist.vitalSecrets.set,
  secureRemove: persist.vitalSecrets.remove,
  isOfThisInstallation: persist.isOfThisInstallation,
  storeListDevices: store.storeListDevices,
  storeLogin: store.storeLogin,
  storePublishDevice: store.storePublishDevice,
  storeRegisterDID: store.storeRegisterDID,
  storeReplenishOPK: store.storeReplenishOPK,
  storeReplaceOPK: store.storeReplaceOPK,
  storeRotateSPK: store.storeRotateSPK,
  isClockRejection,
  noteClockRejection,
  serverTimeNow,
  setLocalSessionTag,
  setPresenceViewer,
  keyDiagnostic,
  removeOwned: persist.removeOwned,
  withSessionLock,
  installTagB64,
});

/**
 * Whether the identity is signed in. The active keys don't tell: if the app was closed while somebody
 * signed in or out, they may belong to an identity that isn't signed in.
 */
export const isSignedIn = (did: Did): boolean => didHex(identityContext.auth().did) === didHex(did);

/** Renders the screen again when this device's keys are saved. */
export const useDeviceSessionEpoch = (): number =>
  useSyncExternalStore(subscribeDeviceSessionEpoch, deviceSessionEpoch);
