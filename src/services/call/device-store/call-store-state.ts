import { createSnapshot } from '@/lib/snapshot';
import type { CallManager } from '@/services/call/call-manager';
import {
  type CallDeviceState,
  type DeviceController,
  INITIAL_DEVICES,
} from '@/services/call/device-controller';
import type {
  CallEndResult,
  CallPhase,
  CallState,
} from '@/services/call/manager/call-manager-types';
import { noCall } from '@/services/call/manager/current-call';
import type { CallRuntime } from '@/services/call/runtime/create-call-runtime';
import { type CallNetworkHealth, HEALTHY_CALL } from '@/services/call-media/network-health';
import type { CallOutcome } from './call-store-types';

/** The state of the 1:1 call that screens can subscribe to. */
export interface CallStoreView {
  call: CallState;
  devices: CallDeviceState;
  outcome: CallOutcome | null;
  /** How the last call ended, as far as this device knows. */
  lastResult: CallEndResult | null;
  isReconnecting: boolean;
  isPeerWeak: boolean;
  health: CallNetworkHealth;
  isRemoteVideoOn: boolean;
  isOtherDeviceBusy: boolean;
  /** Why the last call couldn't be started, as a translated text. */
  startBlocked: string | null;
}

/** The objects that run the signed-in user's calls. */
export interface CallMachines extends Pick<CallRuntime, 'peerWatch' | 'peerLinkWatch'> {
  manager: CallManager;
  devices: DeviceController;
}

export type CallStoreState = ReturnType<typeof createCallStoreState>;

const WITHOUT_CALL = {
  devices: INITIAL_DEVICES,
  outcome: null,
  isReconnecting: false,
  isPeerWeak: false,
  health: HEALTHY_CALL,
  isRemoteVideoOn: false,
};

/** Whether both sides can talk in this phase. */
export const isLivePhase = (phase: CallPhase): boolean =>
  phase === 'connected' || phase === 'rekeying';

export function createCallStoreState() {
  const view = createSnapshot<CallStoreView>({
    ...WITHOUT_CALL,
    call: noCall(),
    lastResult: null,
    isOtherDeviceBusy: false,
    startBlocked: null,
  });
  let machines: CallMachines | null = null;

  /** Tells listeners only about real changes, because many values are reported repeatedly. */
  function patch(change: Partial<CallStoreView>): void {
    const before = view.get();
    const next = { ...before, ...change };
    if (isSameHealth(before.health, next.health)) next.health = before.health;
    const keys = Object.keys(change) as (keyof CallStoreView)[];
    if (keys.some((key) => next[key] !== before[key])) view.set(next);
  }

  return {
    get: view.get,
    subscribe: view.subscribe,
    patch,

    /**
     * The objects that run the signed-in user's calls. Null until they are set up after the
     * sign-in.
     */
    machines: (): CallMachines | null => machines,

    replaceMachines(next: CallMachines | null): void {
      machines = next;
      patch({ ...WITHOUT_CALL, call: noCall() });
    },

    isLive(meetingId: string): boolean {
      const { call } = view.get();
      return call.meetingId === meetingId && isLivePhase(call.phase);
    },
  };
}

const isSameHealth = (a: CallNetworkHealth, b: CallNetworkHealth): boolean =>
  a.selfWeak === b.selfWeak && a.peerWeak === b.peerWeak && a.peerLost === b.peerLost;
