import { expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { generateAccountIk, signGrant, verifyGrant } from '@/services/crypto';
import { aDeviceSession, DID } from '@/services/e2ee/device-session-fixture';
import { toHex } from '@/services/store/bytes';
import { createDeviceRemovalBindings } from './create-device-removal-bindings';

const NO_MEETING = { meetingId: '', seededFromInvite: false, conn: 'idle' };

function setUp() {
  const session = aDeviceSession();
  const accountIk = generateAccountIk();
  session.grant = signGrant(accountIk, session.signerPub, DID);
  const app = {
    authSnapshot: vi.fn(() => ({ loggedIn: true, did: DID, gen: 3 })),
    loadDeviceSession: vi.fn(async () => session),
    selfDeviceState: async () => 'evicted' as const,
    publishAgain: vi.fn(async () => {}),
    currentCallState: vi.fn(() => ({ phase: 'idle' })),
    conferenceState: vi.fn(() => NO_MEETING),
    subscribeCallState: () => () => {},
    subscribeConference: () => () => {},
    signOutRemovedDevice: async () => 'welcome' as const,
    verifyGrant,
    storeGetAccountIK: vi.fn(async () => ({
      accountIkPub: toHex(accountIk.publicKey),
      valid: false,
    })),
    onRemoved: () => {},
    onAccountRevoked: () => {},
    onIdentityLost: vi.fn(),
  };
  const binding = { did: DID, deviceId: session.deviceId, gen: 3 };
  return { app, binding, ports: createDeviceRemovalBindings(app) };
}

test('a sign-in during the question leaves nothing to check', async () => {
  const { app, binding, ports } = setUp();
  expect(await ports.currentBinding()).toEqual(binding);
  app.authSnapshot.mockReturnValueOnce({ loggedIn: true, did: DID, gen: 2 });
  expect(await ports.currentBinding()).toBeNull();
});

test('answers only for the device that was asked about', async () => {
  const { binding, ports } = setUp();
  expect(await ports.queryState({ ...binding, deviceId: binding.deviceId.toUpperCase() })).toBe(
    'evicted',
  );
  expect(await ports.queryState({ ...binding, deviceId: '00' })).toBe('unknown');
});

test('an identity counts as revoked when the key that let this device in says so', async () => {
  const { app, binding, ports } = setUp();
  const { accountIkPub } = await app.storeGetAccountIK();
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(await ports.accountRevoked(binding)).toBe(true);
  for (const answer of [
    { accountIkPub, valid: true },
    { accountIkPub: '', valid: false },
    { accountIkPub: toHex(generateAccountIk().publicKey), valid: false },
  ]) {
    app.storeGetAccountIK.mockResolvedValueOnce(answer);
    expect(await ports.accountRevoked(binding)).toBe(false);
  }
  app.storeGetAccountIK.mockRejectedValueOnce(new Error('offline'));
  expect(await ports.accountRevoked(binding)).toBe(false);
});

test.each([
  ['lost an identity that can’t be registered again', 'ERR_NOT_REGISTERED_AGAIN', '', 1],
  ['ended the identity', 'ERR_NOT_REGISTERED_AGAIN', 'key', 0],
  ['failed for a moment', 'ERR_SERVER', '', 0],
])('when the server has %s, the user is told as often as necessary', async (...row) => {
  const [, code, accountIkPub, notices] = row;
  const { app, binding, ports } = setUp();
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  log.mockClear();
  app.publishAgain.mockRejectedValue(new CodedError(code));
  app.storeGetAccountIK.mockResolvedValue({ accountIkPub, valid: false });
  for (const checks of [1, 2]) {
    ports.retryPublish(binding);
    await vi.waitFor(() => expect(log).toHaveBeenCalledTimes(checks));
  }
  expect(app.onIdentityLost).toHaveBeenCalledTimes(notices);
});

test.each([
  ['connected', NO_MEETING, true],
  ['ended', NO_MEETING, false],
  ['idle', { meetingId: 'm', seededFromInvite: false, conn: 'reconnecting' }, true],
  ['idle', { meetingId: 'm', seededFromInvite: true, conn: 'connecting' }, false],
])('a call that is %s, a meeting %o: in a call %s', (phase, meeting, inCall) => {
  const { app, ports } = setUp();
  app.currentCallState.mockReturnValue({ phase });
  app.conferenceState.mockReturnValue(meeting);
  expect(ports.inCall()).toBe(inCall);
});
