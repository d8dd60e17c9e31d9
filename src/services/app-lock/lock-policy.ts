import { equalBytes } from '@noble/curves/utils.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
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
  /** Hex; both empty without a PIN. */
  salt: string;
  hash: string;
  biometric: boolean;
  timing: LockTiming;
  /** Wrong PINs since the last right one. */
  fails: number;
  /** 0 for none. */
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

/** Takes as long for a near miss as for any other. */
export const isSameHash = (a: string, b: string): boolean =>
  equalBytes(utf8ToBytes(a), utf8ToBytes(b));

/** Milliseconds; doubles with every further failure. */
export const cooldownFor = (fails: number): number =>
  fails < FAILS_BEFORE_COOLDOWN
    ? 0
    : Math.min(FIRST_COOLDOWN_MS * 2 ** (fails - FAILS_BEFORE_COOLDOWN), LONGEST_COOLDOWN_MS);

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

/** Set while the clock was far ahead, it would last for years. */
export const limitCooldown = (config: LockConfig, now: number): LockConfig => ({
  ...config,
  cooldownUntil: Math.min(config.cooldownUntil, now + cooldownFor(config.fails)),
});

/** Covered by a dialog of the system, the app is still in front. */
export const isLeavingForeground = (state: AppState): boolean => state === 'background';

/**
 * Without a departure the app has just started. One that is still to come means that somebody has
 * set the clock back.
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
