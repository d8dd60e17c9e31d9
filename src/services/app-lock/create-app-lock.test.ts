import { describe, expect, test, vi } from 'vitest';
import { createAppLock } from './create-app-lock';
import type { BioResult } from './create-biometric-vault';

vi.spyOn(console, 'info').mockReturnValue();

const PIN = '246810';
const NOW = 1_000_000;
const MINUTE = 60_000;

function setUp({ useSystemBiometrics = false, stored = null as string | null } = {}) {
  let token: string | null = null;
  const ports = {
    useSystemBiometrics,
    BIO_TOKEN_BYTES: 24,
    canUseBiometrics: () => true,
    biometricAvailability: vi.fn(async () => 'available' as const),
    authenticateBiometric: vi.fn(async (): Promise<BioResult> => 'ok'),
    armBiometric: vi.fn(async (fresh: string): Promise<BioResult> => {
      token = fresh;
      return 'ok';
    }),
    readBiometricToken: vi.fn(async (): Promise<string | null | undefined> => token),
    disarmBiometric: vi.fn(async () => {
      token = null;
    }),
    secureGet: vi.fn(async () => stored),
    secureSet: vi.fn(async (_key: string, text: string) => {
      stored = text;
    }),
    serverTimeNow: () => NOW,
    pause: async () => {},
  };
  const start = () => createAppLock(ports);
  return { ports, start, lock: start() };
}

/** Creates a lock with a PIN that is switched on and currently unlocked. */
async function setUpLocking(options?: Parameters<typeof setUp>[0]) {
  const parts = setUp(options);
  await parts.lock.hydrateAppLock(true);
  await parts.lock.setAppLockPin(PIN);
  return parts;
}

describe('at start', () => {
  test('nothing stored means no lock', async () => {
    const { lock } = setUp();
    expect([lock.appLockReady(), lock.appLockLocked()]).toEqual([false, true]);
    await lock.hydrateAppLock(true);
    expect([lock.appLockReady(), lock.appLockLocked()]).toEqual([true, false]);
    expect(lock.appLockConfig()).toMatchObject({ enabled: false, timing: 'm1' });
  });

  test('a PIN locks while somebody is signed in', async () => {
    const { start } = await setUpLocking();
    for (const signedIn of [true, false]) {
      const lock = start();
      await lock.hydrateAppLock(signedIn);
      expect(lock.appLockLocked()).toBe(signedIn);
    }
  });

  test('settings that are damaged count as none', async () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const { lock } = setUp({ stored: '{"enabled":true' });
    await lock.hydrateAppLock(true);
    expect([lock.appLockReady(), lock.appLockLocked()]).toEqual([true, false]);
    expect(warn).toHaveBeenCalledWith('[app-lock] 读取配置失败,按未开启处理:', expect.any(String));
  });

  test('storage that answers late opens nothing', async () => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const { ports, start } = await setUpLocking();
    const refusal = new Error('User interaction is not allowed');
    ports.secureGet.mockRejectedValueOnce(refusal);
    const lock = start();
    await lock.hydrateAppLock(true);
    expect(lock.appLockLocked()).toBe(true);

    // The settings may stay unreadable during the whole start. They are then read again when the
    // user returns to the app.
    const working = ports.secureGet.getMockImplementation();
    ports.secureGet.mockRejectedValue(refusal);
    const hidden = start();
    await hidden.hydrateAppLock(true);
    expect([hidden.appLockReady(), hidden.appLockLocked()]).toEqual([true, false]);
    if (working) ports.secureGet.mockImplementation(working);
    hidden.noteAppForeground(NOW, true);
    expect(hidden.appLockReady()).toBe(false);
    await expect.poll(hidden.appLockReady).toBe(true);
    expect(hidden.appLockLocked()).toBe(true);
  });
});

describe('the PIN', () => {
  test('opens, unless it was wrong too often', async () => {
    const { lock } = await setUpLocking();
    const attempt = (pin: string, now = NOW) => lock.unlockWithPin(pin, now);

    for (let fails = 1; fails <= 5; fails++) expect(await attempt('000000')).toBe('wrong');
    expect(lock.lockCooldownLeft(NOW)).toBe(30_000);
    expect(await attempt(PIN, NOW + 29_999)).toBe('cooldown');
    expect(await attempt('000000', NOW + 30_000)).toBe('wrong');
    expect(lock.lockCooldownLeft(NOW + 30_000)).toBe(MINUTE);

    expect(await attempt(PIN, NOW + 30_000 + MINUTE)).toBe('ok');
    expect(lock.appLockConfig()).toMatchObject({ fails: 0, cooldownUntil: 0 });
  });

  test('does not have to wait for years after the clock was wrong', async () => {
    const { lock, start } = await setUpLocking();
    const wrongly = NOW + 1_000_000 * MINUTE;
    for (let fails = 1; fails <= 5; fails++) await lock.unlockWithPin('000000', wrongly);
    const restarted = start();
    await restarted.hydrateAppLock(true);
    expect(restarted.lockCooldownLeft(NOW)).toBe(30_000);
  });

  test('is counted and opens even if that cannot be stored', async () => {
    const { lock, ports, start } = await setUpLocking();
    ports.secureSet.mockRejectedValue(new Error('disk full'));
    await expect(lock.unlockWithPin('000000', NOW)).rejects.toThrow('disk full');
    expect(lock.appLockConfig().fails).toBe(1);

    const restarted = start();
    await restarted.hydrateAppLock(true);
    await expect(restarted.unlockWithPin(PIN, NOW)).rejects.toThrow('disk full');
    expect(restarted.appLockLocked()).toBe(false);
  });

  test('can be replaced, and goes with the lock', async () => {
    const { lock, ports } = await setUpLocking();
    await lock.setAppLockTiming('m5');
    const { salt } = lock.appLockConfig();
    expect(await lock.setAppLockPin('12345')).toBe(false);
    expect(lock.appLockConfig().salt).toBe(salt);
    expect(await lock.setAppLockPin('111111')).toBe(true);
    expect(await lock.unlockWithPin(PIN, NOW)).toBe('wrong');
    expect(lock.appLockConfig()).toMatchObject({
      timing: 'm5',
      salt: expect.not.stringMatching(salt),
    });

    await lock.disableAppLock();
    expect(lock.appLockConfig()).toMatchObject({ enabled: false, hash: '', timing: 'm1' });
    expect(ports.disarmBiometric).toHaveBeenCalled();
  });
});

describe('coming back', () => {
  test('locks when the first departure is long enough ago', async () => {
    const { lock } = await setUpLocking();
    const comeBack = (now: number, signedIn = true) => {
      lock.noteAppInactive(NOW);
      lock.noteAppBackground(NOW + 30_000);
      lock.noteAppForeground(now, signedIn);
      return lock.appLockLocked();
    };
    expect(comeBack(NOW + MINUTE - 1)).toBe(false);
    expect(comeBack(NOW + MINUTE, false)).toBe(false);
    expect(comeBack(NOW + MINUTE)).toBe(true);
  });

  test('locks when somebody has set the clock back, also from a system screen', async () => {
    const { lock } = await setUpLocking();
    lock.beginSystemUI(NOW);
    lock.noteAppBackground(NOW);
    lock.noteAppForeground(NOW - 1, true);
    expect(lock.appLockLocked()).toBe(true);
  });

  test.each([
    { name: 'a short trip into a system screen', away: 5 * MINUTE - 1, locks: false },
    { name: 'a long one', away: 5 * MINUTE, locks: true },
  ])('after $name locks: $locks', async ({ away, locks }) => {
    const { lock } = await setUpLocking();
    lock.beginSystemUI(NOW);
    lock.noteAppBackground(NOW);
    lock.finishSystemUI();
    lock.noteAppForeground(NOW + away, true);
    expect(lock.appLockLocked()).toBe(locks);
  });

  test('a trip that ended in front guards no later departure', async () => {
    const { lock } = await setUpLocking();
    lock.beginSystemUI(NOW);
    lock.finishSystemUI();
    lock.noteAppBackground(NOW);
    lock.noteAppForeground(NOW + MINUTE, true);
    expect(lock.appLockLocked()).toBe(true);
  });
});

describe.each([true, false])('face or finger, by the system: %s', (useSystemBiometrics) => {
  test('opens, also during a cooldown', async () => {
    const { lock, start } = await setUpLocking({ useSystemBiometrics });
    expect(await lock.unlockWithBiometric('prompt', 'cancel')).toBe('unavailable');
    expect(await lock.setAppLockBiometric(true, 'prompt', 'cancel')).toBe('ok');

    const restarted = start();
    await restarted.hydrateAppLock(true);
    for (let fails = 1; fails <= 5; fails++) await restarted.unlockWithPin('000000', NOW);
    expect(await restarted.unlockWithBiometric('prompt', 'cancel')).toBe('ok');
    expect(restarted.appLockLocked()).toBe(false);
    expect(restarted.lockCooldownLeft(NOW)).toBe(0);
  });

  test('can be turned off, and needs the lock', async () => {
    const { lock } = await setUpLocking({ useSystemBiometrics });
    await lock.setAppLockBiometric(true, 'prompt', 'cancel');
    expect(await lock.setAppLockBiometric(false, 'prompt', 'cancel')).toBe('ok');
    expect(await lock.unlockWithBiometric('prompt', 'cancel')).toBe('unavailable');
    await lock.disableAppLock();
    expect(await lock.setAppLockBiometric(true, 'prompt', 'cancel')).toBe('unsupported');
  });
});

test('a cancelled prompt changes nothing, a strange or lost token turns biometrics off', async () => {
  const { lock, ports } = await setUpLocking();
  ports.armBiometric.mockResolvedValueOnce('cancelled');
  expect(await lock.setAppLockBiometric(true, 'prompt', 'cancel')).toBe('cancelled');
  expect(lock.appLockConfig().biometric).toBe(false);

  for (const [token, biometric] of [
    [undefined, true],
    ['00', false],
    [null, false],
  ] as const) {
    await lock.setAppLockBiometric(true, 'prompt', 'cancel');
    ports.readBiometricToken.mockResolvedValueOnce(token);
    expect(await lock.unlockWithBiometric('prompt', 'cancel')).toBe('unavailable');
    expect(lock.appLockConfig().biometric).toBe(biometric);
  }
});
