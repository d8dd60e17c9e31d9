import { serverTimeNow } from '@/core/server-time';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { setServiceErrorObserver } from '@/services/store/post-proto';

export const DEVICE_CHECK_INTERVAL_MS = 60_000;
const ERROR_CHECK_SPACING_MS = 10_000;
/** Each after the first because another identity signed in meanwhile. */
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

/** Who is signed in, on which device, and at which count of sign-ins. */
export interface IdentityBinding {
  did: Did;
  deviceId: string;
  gen: number;
}

export interface DeviceRemovalPorts {
  currentBinding(): Promise<IdentityBinding | null>;
  /** Whether the identity itself was revoked, as far as a store can be believed. */
  accountRevoked(binding: IdentityBinding): Promise<boolean>;
  /** "pending", "revoked" and "evicted" need something done. */
  queryState(binding: IdentityBinding): Promise<string>;
  retryPublish(binding: IdentityBinding): void;
  inCall(): boolean;
  /** Calls back on every change of a call or meeting. */
  subscribeCall(listener: () => void): () => void;
  /** Keeps all that is on the phone: a store says all this unsigned, and may be wrong. */
  signOut(binding: IdentityBinding): Promise<RemovalResult>;
  onAccountRevoked(result: RemovalResult, did: Did): void;
  onRemoved(result: RemovalResult): void;
}
type RemovalResult = 'stale' | 'welcome' | 'switched';

interface WatchPorts {
  serverTimeNow(): number;
  setServiceErrorObserver(observer: ((code: string) => void) | null): void;
}

/** Signs this phone out once it has lost its place in the identity, though never during a call. */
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
      // A tick asks less, so whoever has a better reason gets a check of their own.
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
    // After uninstalling, the check belongs to nobody.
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

  /** Gives the new binding when it changed meanwhile: the answers were about the old one. */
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

    /** Gives the function that ends it. Later ports take the place of earlier ones. */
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
     * Until the function that it gives is called, nobody is signed out: whoever ends an identity on
     * this phone does that, and also says who is next.
     */
    holdDeviceRemovalWatch(): () => void {
      holds += 1;
      return () => {
        holds -= 1;
      };
    },

    /** Checks at once on coming to the front, then every minute. */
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
