import { useSyncExternalStore } from 'react';
import { firstPageShown } from '@/platform/first-page';
import type { CallDeviceState } from '@/services/call/device-controller';
import type { CallEndResult, CallState } from '@/services/call/manager/call-manager-types';
import { callForeground } from '@/services/call/ringing/call-foreground';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { redialThrottle } from '@/services/call/view/redial-throttle';
import * as permissions from '@/services/call-media/call-permissions';
import { deviceDoor } from '@/services/call-media/device-door';
import { personDisplayName } from '@/services/contacts/peer-profiles';
import { isBlocked, subscribe as subscribeContacts } from '@/state/contacts';
import { callNetworkText } from './call-network-text';
import type { CallStoreView } from './call-store-state';
import { createCallStore } from './create-call-store';

const store = createCallStore({
  foreground: callForeground,
  hints: incomingCallHints,
  permissions,
  door: deviceDoor,
  redialThrottle,
  isBlocked,
  subscribeContacts,
  async nameOf(did) {
    const prefs = import('@/state/notify-prefs');
    const isHidden = await prefs.then(({ hidesNames }) => hidesNames()).catch(() => true);
    return isHidden ? '' : personDisplayName(did);
  },
  ringPrefs: async () => (await import('@/state/notify-prefs')).ringPrefs(),
  // Imported late, because `local-call-view-sources` imports this store.
  readViewSources: async () =>
    (await import('@/services/call/signals/local-call-view-sources')).readViewSources(),
  async loadMachinery() {
    await firstPageShown();
    const { createCallManager } = await import('@/services/call/call-manager');
    const runtime = await import('@/services/call/runtime/call-runtime');
    const { buildCallRuntime, isCurrentDevice, teardownCallRuntime } = runtime;
    return { createCallManager, buildCallRuntime, isCurrentDevice, teardownCallRuntime };
  },
});

export const { bindCallAccount, callActions, ringForIncomingPush, noteCallScreenExit } = store;

/** Puts a made-up call into the store, for work on the call screens. */
export const showCall = store.show;

export const subscribeCallState = store.subscribe;
export const currentCallState = (): CallState => store.view().call;
export const currentDeviceState = (): CallDeviceState => store.view().devices;

/** How the last call ended, as far as this device knows. */
export const peekLastCallResult = (): CallEndResult | null => store.view().lastResult;

const useView = <T>(pick: (view: CallStoreView) => T): T =>
  useSyncExternalStore(store.subscribe, () => pick(store.view()));

export const useCallState = () => useView(({ call }) => call);
export const useDeviceState = () => useView(({ devices }) => devices);
/** Why the last call failed, until the user has dismissed it. */
export const useCallOutcome = () => useView(({ outcome }) => outcome);
export const useCallReconnecting = () => useView(({ isReconnecting }) => isReconnecting);
export const useCallPeerWeak = () => useView(({ isPeerWeak }) => isPeerWeak);
export const useCallPeerMediaLost = () => useView(({ health }) => health.peerLost);
/**
 * What the call screen says about a bad connection. The text is Chinese and must be translated
 * before it is shown.
 */
export const useCallNetworkText = () =>
  useView(({ isReconnecting, health }) => callNetworkText(isReconnecting, health));
export const useRemoteVideoOn = () => useView(({ isRemoteVideoOn }) => isRemoteVideoOn);
export const useOtherDeviceBusy = () => useView(({ isOtherDeviceBusy }) => isOtherDeviceBusy);
/** Why the last call couldn't be started, as a translated text. */
export const useStartBlocked = () => useView(({ startBlocked }) => startBlocked);
