import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { hasCode, logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { pause } from '@/lib/wait';
import { primitives } from '@/platform/primitives';
import { SECURE_STORAGE_UNAVAILABLE } from '@/state/persist-common';
import { createAbsence } from './absence';
import type { BiometricVault, BioResult } from './create-biometric-vault';
import {
  cooldownLeft,
  DEFAULT_LOCK_CONFIG,
  hashPin,
  isSameHash,
  isValidPin,
  type LockConfig,
  type LockTiming,
  limitCooldown,
  noteFailure,
  shouldLock,
  verifyPin,
} from './lock-policy';

const CONFIG_KEY = 'applock.v1';
const SALT_BYTES = 16;
/** Pauses between attempts to read the settings, as storage may not be ready at the start. */
const READ_AGAIN_AFTER_MS = [100, 300, 600];

interface StoredConfig extends LockConfig {
  /** The hash of the token that a biometric check releases. Empty if there is none. */
  bioHash: string;
}

interface AppLockPorts
  extends Pick<
    BiometricVault,
    | 'BIO_TOKEN_BYTES'
    | 'armBiometric'
    | 'authenticateBiometric'
    | 'biometricAvailability'
    | 'canUseBiometrics'
    | 'disarmBiometric'
    | 'readBiometricToken'
    | 'useSystemBiometrics'
  > {
  secureGet(key: string): Promise<string | null>;
  secureSet(key: string, text: string): Promise<void>;
  serverTimeNow(): number;
  pause?(ms: number): Promise<void>;
}

/** The lock that users can set for the app. Every `now` is server time. */
export function createAppLock(ports: AppLockPorts) {
  const state = createSnapshot({ ready: false, locked: true, config: DEFAULT_LOCK_CONFIG });
  let bioHash = '';
  /**
   * Whether the lock's settings couldn't be read yet. The user may have turned the lock on in them.
   */
  let isUnread = false;
  const { beginSystemUI, finishSystemUI, endSystemUI, ...absence } = createAbsence();

  const change = (changes: Partial<ReturnType<typeof state.get>>) =>
    state.set({ ...state.get(), ...changes });

  /**
   * Stores new settings. They only apply if that succeeds, so that the lock is the same after a
   * restart.
   */
  async function save(changes: Partial<LockConfig>, nextBioHash = bioHash): Promise<void> {
    const stored: StoredConfig = { ...state.get().config, ...changes, bioHash: nextBioHash };
    await ports.secureSet(CONFIG_KEY, JSON.stringify(stored));
    bioHash = nextBioHash;
    change({ config: { ...state.get().config, ...changes } });
  }

  /**
   * Stores the number of wrong PINs. They count even if a full disk keeps them from being stored.
   */
  function saveAttempts(attempts: Pick<LockConfig, 'fails' | 'cooldownUntil'>): Promise<void> {
    change({ config: { ...state.get().config, ...attempts } });
    return save({});
  }

  async function read(): Promise<StoredConfig> {
    const text = await ports.secureGet(CONFIG_KEY);
    const stored: Partial<StoredConfig> = text === null ? {} : JSON.parse(text);
    return { ...DEFAULT_LOCK_CONFIG, bioHash: '', ...stored };
  }

  async function readPatiently(): Promise<StoredConfig> {
    for (const ms of READ_AGAIN_AFTER_MS) {
      try {
        return await read();
      } catch (error) {
        if (!mayPass(error)) throw error;
        await (ports.pause ?? pause)(ms);
      }
    }
    return read();
  }

  /**
   * Reads the lock's settings at the start. If they can't be read, the app stays unlocked, because
   * without them no PIN could ever open it. If the reason may be temporary, they are read again
   * when the user returns.
   */
  async function hydrateAppLock(signedIn: boolean): Promise<void> {
    let config = DEFAULT_LOCK_CONFIG;
    isUnread = false;
    try {
      const { bioHash: storedHash, ...settings } = await readPatiently();
      config = limitCooldown(settings, ports.serverTimeNow());
      bioHash = storedHash;
    } catch (error) {
      isUnread = mayPass(error);
      logFailure('[app-lock] 读取配置失败,按未开启处理:')(error);
    }
    change({ ready: true, config, locked: shouldLock(config, 0, ports.serverTimeNow(), signedIn) });
  }

  async function setAppLockPin(pin: string): Promise<boolean> {
    if (!isValidPin(pin)) return false;
    const salt = randomHex(SALT_BYTES);
    const hash = hashPin(pin, salt, digest);
    await save({ enabled: true, salt, hash, fails: 0, cooldownUntil: 0 });
    change({ locked: false });
    return true;
  }

  async function disableAppLock(): Promise<void> {
    await ports.disarmBiometric();
    await save(DEFAULT_LOCK_CONFIG, '');
    change({ locked: false });
  }

  const setAppLockTiming = (timing: LockTiming): Promise<void> => save({ timing });

  /**
   * Turns unlocking with a face or fingerprint on or off. `_cancelLabel` is unused, because the
   * system's dialog for turning it on has its own label.
   */
  async function setAppLockBiometric(
    on: boolean,
    prompt: string,
    _cancelLabel: string,
  ): Promise<BioResult> {
    if (!on) {
      await ports.disarmBiometric();
      await save({ biometric: false }, '');
      return 'ok';
    }
    if (!state.get().config.enabled) return 'unsupported';
    if (!ports.useSystemBiometrics) return armWithToken(prompt);
    if ((await ports.biometricAvailability()) !== 'available') return 'unsupported';
    await ports.disarmBiometric();
    await save({ biometric: true }, '');
    return 'ok';
  }

  async function armWithToken(prompt: string): Promise<BioResult> {
    if (!ports.canUseBiometrics()) return 'unsupported';
    const token = randomHex(ports.BIO_TOKEN_BYTES);
    await ports.disarmBiometric();

    beginSystemUI(ports.serverTimeNow());
    const result = await ports.armBiometric(token, prompt).finally(finishSystemUI);
    if (result === 'ok') await save({ biometric: true }, digest(token));
    return result;
  }

  async function unlockWithPin(pin: string, now: number): Promise<'ok' | 'wrong' | 'cooldown'> {
    const { config } = state.get();
    if (cooldownLeft(config, now) > 0) return 'cooldown';
    if (!verifyPin(pin, config, digest)) {
      await saveAttempts(noteFailure(config, now));
      return 'wrong';
    }
    await unlock('pin');
    return 'ok';
  }

  async function unlockWithBiometric(
    prompt: string,
    cancelLabel: string,
  ): Promise<'ok' | 'unavailable'> {
    const { enabled, biometric } = state.get().config;
    if (!enabled || !biometric) return 'unavailable';
    const passed = ports.useSystemBiometrics
      ? (await ports.authenticateBiometric(prompt, cancelLabel)) === 'ok'
      : await checkToken(prompt);
    if (!passed) return 'unavailable';
    await unlock('biometric');
    return 'ok';
  }

  async function checkToken(prompt: string): Promise<boolean> {
    const token = await ports.readBiometricToken(prompt);
    if (token === undefined) return false;
    if (token && isSameHash(digest(token), bioHash)) return true;
    // The token for unlocking by face or fingerprint is gone or its hash doesn't match, so it can
    // never unlock the app again.
    await ports.disarmBiometric();
    await save({ biometric: false }, '');
    return false;
  }

  async function unlock(method: 'pin' | 'biometric'): Promise<void> {
    try {
      await saveAttempts({ fails: 0, cooldownUntil: 0 });
    } finally {
      // Unlocks even if the count of wrong PINs can't be reset, because the owner has passed the
      // check.
      absence.forgetDeparture();
      console.info('[app-lock] unlocked', { method });
      change({ locked: false });
    }
  }

  function noteDeparture(now: number): void {
    const { config, locked } = state.get();
    absence.leave(now, config.enabled && !locked);
  }

  function noteAppForeground(now: number, signedIn: boolean): void {
    if (isUnread) {
      change({ ready: false });
      void hydrateAppLock(signedIn);
    }
    const { config, locked } = state.get();
    const { enabled, timing } = config;
    const { departedAt, guarded } = absence.comeBack(now);
    const departed = departedAt > 0;
    console.info('[app-lock] foreground', { enabled, locked, guarded, departed, timing });
    if (locked || guarded || !departed) return;
    if (shouldLock(config, departedAt, now, signedIn)) change({ locked: true });
  }

  return {
    subscribe: state.subscribe,
    appLockReady: () => state.get().ready,
    appLockLocked: () => state.get().locked,
    appLockConfig: () => state.get().config,
    lockCooldownLeft: (now: number) => cooldownLeft(state.get().config, now),
    hydrateAppLock,
    setAppLockPin,
    disableAppLock,
    setAppLockTiming,
    setAppLockBiometric,
    unlockWithPin,
    unlockWithBiometric,
    beginSystemUI,
    finishSystemUI,
    endSystemUI,
    noteAppInactive: noteDeparture,
    noteAppBackground: noteDeparture,
    noteAppForeground,
  };
}

const digest = (text: string): string => bytesToHex(primitives.sha256(utf8ToBytes(text)));

const randomHex = (bytes: number): string => bytesToHex(primitives.randomBytes(bytes));

/**
 * Whether an error in reading the lock's settings may be temporary. Damaged text stays damaged, and
 * a phone without secure storage won't get one.
 */
const mayPass = (error: unknown): boolean =>
  !(error instanceof SyntaxError || hasCode(error, SECURE_STORAGE_UNAVAILABLE));

export type AppLock = ReturnType<typeof createAppLock>;
