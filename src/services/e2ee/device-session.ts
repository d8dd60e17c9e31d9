import { useSyncExternalStore } from 'react';
import { isClockRejection, noteClockRejection, serverTimeNow } from '@/core/server-time';
import { withSessionLock } from '@/services/relay/session-lock';
import * as store from '@/services/store/account-calls';
import { setPresenceViewer } from '@/services/store/peer-presence';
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
  retryPendingPublish,
  refreshDeviceActive,
  topUpOpksIfNeeded,
  replenishOpks,
  replaceOpksOnce,
  rotateSpk,
  maybeRotateSpk,
} = createDeviceSession({
  kvGet: (key) => persist.kvGet(key),
  kvSet: (key, value) => persist.kvSet(key, value),
  kvRemove: (key) => persist.kvRemove(key),
  secureGet: (key) => persist.secureGet(key),
  secureSet: (key, text) => persist.secureSet(key, text),
  secureRemove: (key) => persist.secureRemove(key),
  isOfThisInstallation: (key) => persist.isOfThisInstallation(key),
  storeListDevices: (did) => store.storeListDevices(did),
  storeLogin: (did, body) => store.storeLogin(did, body),
  storePublishDevice: (did, body) => store.storePublishDevice(did, body),
  storeReplenishOPK: (did, body) => store.storeReplenishOPK(did, body),
  storeReplaceOPK: (did, body) => store.storeReplaceOPK(did, body),
  storeRotateSPK: (did, body) => store.storeRotateSPK(did, body),
  isClockRejection: (error) => isClockRejection(error),
  noteClockRejection: () => noteClockRejection(),
  serverTimeNow: () => serverTimeNow(),
  setLocalSessionTag: (ikPub) => setLocalSessionTag(ikPub),
  setPresenceViewer: (did) => setPresenceViewer(did),
  keyDiagnostic: (event, keys) => keyDiagnostic(event, keys),
  removeOwned: (owner) => persist.removeOwned(owner),
  withSessionLock,
  installTagB64: (did) => installTagB64(did),
});

/** Renders the screen again when this device's keys are saved. */
export const useDeviceSessionEpoch = (): number =>
  useSyncExternalStore(subscribeDeviceSessionEpoch, deviceSessionEpoch);
