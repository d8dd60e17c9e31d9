import { equalBytes } from '@noble/curves/utils.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { growingPause } from '@/lib/wait';
import type { AppState } from '@/platform/app-state';

export const PIN_LENGTH = 6;
export const FAILS_BEFORE_COOLDOWN = 5;
const FIRST_COOLDOWN_MS = 30_000;
const LONGEST_COOLDOWN_MS = 300_000;

/** How long the app may be away before it locks. */
export const LOCK_TIMING_MS = {
  immediate: 0,
  m1: 60_000,
  m5: 300_000,
  m30: 1_800_000,
  h1: 3_600_000,
};

export type LockTiming = keyof typeof LOCK_TIMING_MS;

/** All times are server time. */
export interface LockConfig {
  enabled: boolean;
  /** The salt and the hash of the PIN, in hex. Both are empty if there is no PIN. */
  salt: string;
  hash: string;
  biometric: boolean;
  timing: LockTiming;
  /** The number of wrong PINs since the app was last unlocked. */
  fails: number;
  /**
   * When the user may enter a PIN again after several wrong ones. 0 if there is no waiting time.
   */
  cooldownUntil: number;
}

export const DEFAULT_LOCK_CONFIG: LockConfig = {
  enabled: false,
  salt: '',
  hash: '',
  biometric: false,
  timing: 'm1',
  fails: 0,
  cooldownUntil: 0,
};

type Digest = (text: string) => string;

export const isValidPin = (text: string): boolean =>
  text.length === PIN_LENGTH && /^[0-9]+$/.test(text);

export const hashPin = (pin: string, salt: string, digest: Digest): string =>
  digest(`${salt}:${pin}`);

export const verifyPin = (pin: string, { hash, salt }: LockConfig, digest: Digest): boolean =>
  hash !== '' && salt !== '' && isSameHash(hashPin(pin, salt, digest), hash);

/**
 * Compares two hashes. This always takes the same time, so that it doesn't reveal how many
 * characters match.
 */
export const isSameHash = (a: string, b: string): boolean =>
  equalBytes(utf8ToBytes(a), utf8ToBytes(b));

/**
 * Returns the waiting time in milliseconds. It doubles with each further wrong PIN, up to five
 * minutes.
 */
export const cooldownFor = (fails: number): number =>
  fails < FAILS_BEFORE_COOLDOWN
    ? 0
    : growingPause(fails - FAILS_BEFORE_COOLDOWN, FIRST_COOLDOWN_MS, LONGEST_COOLDOWN_MS);

export function noteFailure(
  config: LockConfig,
  now: number,
): Pick<LockConfig, 'fails' | 'cooldownUntil'> {
  const fails = config.fails + 1;
  const cooldown = cooldownFor(fails);
  return { fails, cooldownUntil: cooldown && now + cooldown };
}

export const cooldownLeft = ({ cooldownUntil }: LockConfig, now: number): number =>
  Math.max(0, cooldownUntil - now);

/** Shortens a waiting time that was set while the clock was ahead and could last for years. */
export const limitCooldown = (config: LockConfig, now: number): LockConfig => ({
  ...config,
  cooldownUntil: Math.min(config.cooldownUntil, now + cooldownFor(config.fails)),
});

/**
 * Whether the user has left the app. On iPhones, a system dialog that covers the app doesn't count
 * as leaving it.
 */
export const isLeavingForeground = (state: AppState): boolean => state === 'background';

/**
 * `departedAt` is when the user left the app, or 0 if it has just started. If it lies in the
 * future, the clock was set back, and the app locks to be safe.
 */
export function shouldLock(
  { enabled, timing }: LockConfig,
  departedAt: number,
  now: number,
  signedIn: boolean,
): boolean {
  if (!enabled || !signedIn) return false;
  return departedAt === 0 || now < departedAt || now - departedAt >= LOCK_TIMING_MS[timing];
}
