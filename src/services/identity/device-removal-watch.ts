import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { setServiceErrorObserver } from '@/services/store/post-proto';

export const DEVICE_CHECK_INTERVAL_MS = 60_000;
const ERROR_CHECK_SPACING_MS = 10_000;
/**
 * How often a check may ask whether this device was removed. It asks again if another identity
 * signs in meanwhile.
 */
const MOST_PASSES = 4;

const REASONS_BY_CODE = {
  ERR_GRANT_INVALID: 'grant-invalid',
  ERR_DID_REVOKED: 'did-revoked',
} as const;

type CheckReason =
  | 'tick'
  | 'foreground'
  | 'call-ended'
  | 'relay-start'
  | 'send-failed'
  | (typeof REASONS_BY_CODE)[keyof typeof REASONS_BY_CODE];

/** The signed-in identity and its device. `gen` grows with each sign-in. */
export interface IdentityBinding {
  did: Did;
  deviceId: string;
  gen: number;
}

export interface DeviceRemovalPorts {
  currentBinding(): Promise<IdentityBinding | null>;
  /** Whether the whole identity was revoked. Only as reliable as the store's answer. */
  accountRevoked(binding: IdentityBinding): Promise<boolean>;
  /**
   * Asks the server for the device's state. With "revoked" or "evicted", the user is signed out.
   * With "pending", the device's keys are published again. Other states are ignored.
   */
  queryState(binding: IdentityBinding): Promise<string>;
  retryPublish(binding: IdentityBinding): void;
  inCall(): boolean;
  /** The listener is called for every change of a call or meeting. */
  subscribeCall(listener: () => void): () => void;
  /**
   * Signs out, but keeps all local data. The store's answer that the device was removed or the
   * identity revoked isn't signed, and may be wrong.
   */
  signOut(binding: IdentityBinding): Promise<RemovalResult>;
  onAccountRevoked(result: RemovalResult, did: Did): void;
  onRemoved(result: RemovalResult): void;
}
type RemovalResult = 'stale' | 'welcome' | 'switched';

interface WatchPorts {
  serverTimeNow(): number;
  setServiceErrorObserver(observer: ((code: string) => void) | null): void;
}

/**
 * Signs this phone out after its device was removed from the identity, or the identity was revoked.
 * During a call, it waits until the call has ended.
 */
export function createDeviceRemovalWatch({ serverTimeNow, setServiceErrorObserver }: WatchPorts) {
  let installed: DeviceRemovalPorts | null = null;
  let running: { reason: CheckReason; done: Promise<void> } | null = null;
  let queued: CheckReason | null = null;
  let stopWaitingForCall: (() => void) | null = null;
  let timer: ReturnType<typeof setInterval> | null = null;
  let lastErrorCheckAt = Number.NEGATIVE_INFINITY;
  let holds = 0;

  function requestDeviceCheck(reason: CheckReason): Promise<void> {
    if (!installed) return Promise.resolve();
    if (running) {
      // The timer's check doesn't ask whether the whole identity was revoked. If another kind of
      // check is requested while it runs, that one is made afterwards.
      if (reason !== 'tick' && running.reason === 'tick') queued = reason;
      return running.done;
    }
    const check = { reason, done: runChecks(installed, reason) };
    running = check;
    check.done = check.done
      .catch(logFailure('[device-removal] check failed:'))
      .then(() => endCheck(check));
    return check.done;
  }

  function endCheck(check: typeof running): void {
    // The watch was stopped during this check.
    if (running !== check) return;
    running = null;
    const next = queued;
    queued = null;
    if (next) void requestDeviceCheck(next);
  }

  async function runChecks(ports: DeviceRemovalPorts, reason: CheckReason): Promise<void> {
    let binding = await ports.currentBinding();
    for (let pass = 0; binding && pass < MOST_PASSES; pass += 1) {
      binding = await checkOnce(ports, binding, reason);
    }
  }

  /**
   * Asks the server once whether this device was removed. If another identity has signed in
   * meanwhile, returns that identity and its device, so that the caller can ask about them.
   */
  async function checkOnce(
    ports: DeviceRemovalPorts,
    binding: IdentityBinding,
    reason: CheckReason,
  ): Promise<IdentityBinding | null> {
    if (reason !== 'tick') {
      const isRevoked = await ports.accountRevoked(binding);
      const current = await ports.currentBinding();
      if (!sameBinding(binding, current)) return current;
      if (isRevoked) {
        if (isHeldBack(ports, 'account revoked')) return null;
        console.log('[device-removal] account revoked, signing out:', reason);
        const result = await ports.signOut(binding);
        if (result !== 'stale') ports.onAccountRevoked(result, binding.did);
        return null;
      }
    }

    const state = await ports.queryState(binding);
    const current = await ports.currentBinding();
    if (!sameBinding(binding, current)) return current;
    if (state === 'pending') ports.retryPublish(binding);
    if (state !== 'revoked' && state !== 'evicted') return null;
    // A revoked identity has no devices either, and the user is told which of the two it is.
    if (reason === 'tick') return checkOnce(ports, binding, 'grant-invalid');

    if (isHeldBack(ports, `device ${state}`)) return null;
    console.log(`[device-removal] device ${state}, signing out:`, reason);
    const result = await ports.signOut(binding);
    if (result !== 'stale') ports.onRemoved(result);
    return null;
  }

  function isHeldBack(ports: DeviceRemovalPorts, what: string): boolean {
    if (holds > 0) return true;
    if (!ports.inCall()) return false;
    console.log(`[device-removal] ${what} — waiting for the call to end`);
    stopWaitingForCall ??= ports.subscribeCall(() => {
      if (ports.inCall()) return;
      stopWaiting();
      void requestDeviceCheck('call-ended');
    });
    return true;
  }

  function stopWaiting(): void {
    stopWaitingForCall?.();
    stopWaitingForCall = null;
  }

  function noteServiceError(code: string): void {
    const reason = REASONS_BY_CODE[code as keyof typeof REASONS_BY_CODE];
    const now = serverTimeNow();
    if (!reason || now - lastErrorCheckAt < ERROR_CHECK_SPACING_MS) return;
    lastErrorCheckAt = now;
    void requestDeviceCheck(reason);
  }

  function stopTimer(): void {
    if (timer) clearInterval(timer);
    timer = null;
  }

  return {
    requestDeviceCheck,
    noteServiceError,

    /** Returns the function that stops the watch. New ports replace earlier ones. */
    installDeviceRemovalWatch(ports: DeviceRemovalPorts): () => void {
      installed = ports;
      setServiceErrorObserver(noteServiceError);
      return () => {
        if (installed !== ports) return;
        setServiceErrorObserver(null);
        installed = null;
        running = null;
        queued = null;
        stopWaiting();
        stopTimer();
        lastErrorCheckAt = Number.NEGATIVE_INFINITY;
      };
    },

    /**
     * Keeps the watch from signing out until the returned function is called. Use it while the user
     * deletes an identity for good: the deletion itself signs out and chooses the next identity.
     */
    holdDeviceRemovalWatch(): () => void {
      holds += 1;
      return () => {
        holds -= 1;
      };
    },

    /**
     * Checks whether this device was removed: at once when the app comes to the foreground, then
     * every minute.
     */
    setAppForeground(isForeground: boolean): void {
      if (!isForeground) {
        stopTimer();
        return;
      }
      void requestDeviceCheck('foreground');
      timer ??= setInterval(() => {
        if (!running) void requestDeviceCheck('tick');
      }, DEVICE_CHECK_INTERVAL_MS);
    },
  };
}

export const sameBinding = (one: IdentityBinding, other: IdentityBinding | null): boolean =>
  other !== null &&
  one.did.toLowerCase() === other.did.toLowerCase() &&
  one.deviceId.toLowerCase() === other.deviceId.toLowerCase() &&
  one.gen === other.gen;

export const {
  installDeviceRemovalWatch,
  holdDeviceRemovalWatch,
  requestDeviceCheck,
  setAppForeground,
  noteServiceError,
} = createDeviceRemovalWatch({ serverTimeNow, setServiceErrorObserver });
