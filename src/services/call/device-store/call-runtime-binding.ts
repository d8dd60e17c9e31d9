import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { cancelCallPermissionSettings } from '@/services/call/call-permission-prompt';
import { createDeviceController } from '@/services/call/device-controller';
import type { CallState } from '@/services/call/manager/call-manager-types';
import type { CallRuntime } from '@/services/call/runtime/create-call-runtime';
import type { CallCamera } from './call-camera';
import type { CallDevices } from './call-devices';
import { showCallNotice } from './call-notice';
import type { CallStateEffects } from './call-state-effects';
import type { CallStoreState } from './call-store-state';
import type { CallMachinery, CallRuntimeHost, CallStorePorts } from './call-store-types';

/**
 * The first pause before another attempt to set up the user's calls. A missing connection often
 * returns by itself.
 */
const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 300_000;

interface CallBindingPorts
  extends Pick<CallStorePorts, 'foreground' | 'loadMachinery' | 'isBlocked' | 'subscribeContacts'> {
  state: CallStoreState;
  devices: CallDevices;
  camera: CallCamera;
  effects: CallStateEffects;
}

/**
 * Creates the objects that run a user's calls after the sign-in, and removes them after the
 * sign-out.
 */
export function createCallRuntimeBinding(ports: CallBindingPorts) {
  const { state, devices, camera, effects, foreground } = ports;
  const inTurn = createQueue();
  let machinery: CallMachinery | undefined;
  let boundTo: DidHex | null = null;
  let stopListening = () => {};
  let latest: Promise<unknown> = Promise.resolve();
  /** The user whose calls couldn't be set up, and the timer for the next attempt. */
  let failed: { did: Did | null; timer: ReturnType<typeof setTimeout> } | undefined;
  let retryMs = FIRST_RETRY_MS;

  /**
   * Stops the calls of the former user. A running call is dropped without showing it in the chat.
   */
  function release(): void {
    boundTo = null;
    machinery?.teardownCallRuntime();
    const machines = state.machines();
    if (!machines) return;
    cancelCallPermissionSettings();
    // Drops the call before the listeners are removed, because these turn off its sounds and
    // devices.
    machines.manager.reset();
    stopListening();
    camera.forget();
    devices.stop().catch(logFailure('[call] 关设备失败:'));
    void foreground.end();
    state.replaceMachines(null);
  }

  /** Declines a ringing call when the user blocks its caller. */
  function declineBlocked(): void {
    const { phase, meetingId, peerDid } = state.get().call;
    if (phase !== 'ringing' || !ports.isBlocked(peerDid)) return;
    state.machines()?.manager.reject(meetingId).catch(logFailure('[call] not declined:'));
  }

  function install(
    { managerDeps, deviceDeps, peerWatch, peerLinkWatch }: CallRuntime,
    { createCallManager }: CallMachinery,
  ): void {
    const controller = createDeviceController(deviceDeps);
    const manager = createCallManager({
      ...managerDeps,
      async startDevices(call: CallState) {
        if (state.machines()?.devices !== controller) throw new Error('call runtime replaced');
        await devices.start(call);
      },
    });
    state.replaceMachines({ manager, devices: controller, peerWatch, peerLinkWatch });
    const ends = [
      manager.onStateChange(effects.follow),
      controller.onChange((next) => state.patch({ devices: next })),
      ports.subscribeContacts(declineBlocked),
    ];
    stopListening = () => {
      for (const end of ends) end();
    };
  }

  async function bind(did: Did | null, host: CallRuntimeHost): Promise<void> {
    const body = did === null ? null : bodyOf(did);
    const isBound = body === boundTo;
    if (isBound && !body) return;
    if (isBound && state.machines() && (await machinery?.isCurrentDevice())) return;
    release();
    if (!body) return;
    machinery ??= await ports.loadMachinery();
    const runtime = await machinery.buildCallRuntime(host);
    if (!runtime) return;
    install(runtime, machinery);
    boundTo = body;
  }

  /**
   * Tries again to set up the user's calls. Without that, they couldn't be called until a restart.
   */
  function tryLater(did: Did | null): void {
    const timer = setTimeout(retry, retryMs);
    failed = { did, timer };
    retryMs = Math.min(2 * retryMs, LAST_RETRY_MS);
  }

  function retry(): void {
    if (failed) bindCallAccount(failed.did).catch(logFailure('[call] runtime failed again:'));
  }

  /**
   * Sets up the calls of this user, or of nobody if `did` is null. After an error, rejects and
   * tries again later.
   */
  function bindCallAccount(did: Did | null): Promise<void> {
    const host: CallRuntimeHost = {
      getState: () => state.get().call,
      async onSignal(signal) {
        // Signals may arrive before the call manager exists, so they wait for it here.
        await bound;
        const manager = boundTo === bodyOf(did ?? '') && state.machines()?.manager;
        if (!manager) throw new Error('[call] no call runtime for this signal');
        await manager.onSignal(signal);
      },
      notify: showCallNotice,
      noteCallResult: effects.noteCallResult,
      noteReconnecting: (isReconnecting) => state.patch({ isReconnecting }),
      notePeerWeak: (isPeerWeak) => state.patch({ isPeerWeak }),
      noteNetworkHealth: (health) => state.patch({ health }),
      noteOwnQuality: (quality) => void state.machines()?.devices.onQuality(quality),
      noteOtherDeviceBusy: (isOtherDeviceBusy) => state.patch({ isOtherDeviceBusy }),
      noteRemoteVideo: (isRemoteVideoOn) => state.patch({ isRemoteVideoOn }),
    };
    clearTimeout(failed?.timer);
    failed = undefined;
    const bound = inTurn(() => bind(did, host));
    const own = bound.then(
      () => {
        retryMs = FIRST_RETRY_MS;
      },
      () => {
        if (latest === own) tryLater(did);
      },
    );
    latest = own;
    return bound;
  }

  return {
    bindCallAccount,

    /**
     * Resolves when the attempt to set up the user's calls has ended, even if it failed. After an
     * earlier failure, tries again first.
     */
    whenBound(): Promise<unknown> {
      retry();
      return latest;
    },
  };
}
