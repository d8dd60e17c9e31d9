import { beforeEach, expect, test, vi } from 'vitest';
import { didNamed } from '../../../test/did-named';
import {
  createDeviceRemovalWatch,
  type DeviceRemovalPorts,
  type IdentityBinding,
} from './device-removal-watch';

const HERE: IdentityBinding = { did: didNamed('a'), deviceId: 'd1', gen: 1 };

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

function setUp() {
  let observer: ((code: string) => void) | null = null;
  let now = 0;
  let callChanged = () => {};
  const watch = createDeviceRemovalWatch({
    serverTimeNow: () => now,
    setServiceErrorObserver: (next) => {
      observer = next;
    },
  });
  const ports = {
    currentBinding: vi.fn<DeviceRemovalPorts['currentBinding']>(async () => HERE),
    accountRevoked: vi.fn(async () => false),
    queryState: vi.fn(async () => 'registered'),
    retryPublish: vi.fn(),
    inCall: vi.fn(() => false),
    subscribeCall: vi.fn((listener: () => void) => {
      callChanged = listener;
      return () => {
        callChanged = () => {};
      };
    }),
    onAccountRevoked: vi.fn(),
    signOut: vi.fn<DeviceRemovalPorts['signOut']>(async () => 'switched'),
    onRemoved: vi.fn(),
  };
  return {
    ports,
    watch,
    uninstall: watch.installDeviceRemovalWatch(ports),
    fail: (code: string, at: number) => {
      now = at;
      observer?.(code);
    },
    endCall: () => {
      ports.inCall.mockReturnValue(false);
      callChanged();
    },
  };
}

test.each([
  ['registered', 0, 0],
  ['unknown', 0, 0],
  ['pending', 0, 1],
  ['revoked', 1, 0],
  ['evicted', 1, 0],
])('a device that is %s: %i sign-outs, %i publishes', async (state, signOuts, publishes) => {
  const { ports, watch } = setUp();
  ports.queryState.mockResolvedValue(state);
  await watch.requestDeviceCheck('foreground');
  expect(ports.signOut).toHaveBeenCalledTimes(signOuts);
  expect(ports.onRemoved.mock.calls).toEqual(signOuts ? [['switched']] : []);
  expect(ports.retryPublish).toHaveBeenCalledTimes(publishes);
});

test('a revoked identity signs out, but a tick asks only for the device', async () => {
  const { ports, watch } = setUp();
  ports.accountRevoked.mockResolvedValue(true);
  await watch.requestDeviceCheck('tick');
  expect(ports.signOut).not.toHaveBeenCalled();
  await watch.requestDeviceCheck('grant-invalid');
  expect(ports.signOut).toHaveBeenCalledExactlyOnceWith(HERE);
  expect(ports.onAccountRevoked).toHaveBeenCalledExactlyOnceWith('switched', HERE.did);
});

test('nothing is shown when the sign-out came too late', async () => {
  const { ports, watch } = setUp();
  ports.queryState.mockResolvedValue('revoked');
  ports.signOut.mockResolvedValue('stale');
  await watch.requestDeviceCheck('foreground');
  expect(ports.onRemoved).not.toHaveBeenCalled();
});

test('a call is not interrupted', async () => {
  const { ports, watch, endCall } = setUp();
  ports.queryState.mockResolvedValue('revoked');
  ports.inCall.mockReturnValue(true);
  await watch.requestDeviceCheck('foreground');
  await watch.requestDeviceCheck('foreground');
  expect(ports.signOut).not.toHaveBeenCalled();
  expect(ports.subscribeCall).toHaveBeenCalledOnce();

  endCall();
  await vi.waitFor(() => expect(ports.onRemoved).toHaveBeenCalledOnce());
});

test('who ends the identity on this phone is not signed out on the way', async () => {
  const { ports, watch } = setUp();
  ports.accountRevoked.mockResolvedValue(true);
  const release = watch.holdDeviceRemovalWatch();
  await watch.requestDeviceCheck('did-revoked');
  expect(ports.signOut).not.toHaveBeenCalled();
  release();
  await watch.requestDeviceCheck('did-revoked');
  expect(ports.signOut).toHaveBeenCalledOnce();
});

test('who signs in during a check is checked, not signed out', async () => {
  const other = { ...HERE, did: didNamed('b'), gen: 2 };
  const { ports, watch } = setUp();
  ports.currentBinding.mockResolvedValue(other).mockResolvedValueOnce(HERE);
  ports.accountRevoked.mockResolvedValueOnce(true);
  await watch.requestDeviceCheck('foreground');
  expect(ports.signOut).not.toHaveBeenCalled();
  expect(ports.queryState.mock.calls).toEqual([[other]]);
});

test('a better reason than a tick gets a check of its own, everything else joins', async () => {
  const { ports, watch } = setUp();
  void watch.requestDeviceCheck('tick');
  void watch.requestDeviceCheck('tick');
  await watch.requestDeviceCheck('foreground');
  void watch.requestDeviceCheck('foreground');
  await vi.waitFor(() => expect(ports.queryState).toHaveBeenCalledTimes(2));
  await watch.requestDeviceCheck('relay-start');
  expect(ports.accountRevoked).toHaveBeenCalledTimes(2);
});

test('errors of the store start a check every ten seconds, until the watch ends', async () => {
  const { ports, fail, uninstall, watch } = setUp();
  const checks = async () => {
    await vi.advanceTimersByTimeAsync(0);
    return ports.accountRevoked.mock.calls.length;
  };
  fail('ERR_GRANT_INVALID', 0);
  fail('ERR_TIMEOUT', 20_000);
  expect(await checks()).toBe(1);
  fail('ERR_DID_REVOKED', 5000);
  expect(await checks()).toBe(1);
  fail('ERR_DID_REVOKED', 11_000);
  expect(await checks()).toBe(2);

  watch.setAppForeground(true);
  uninstall();
  fail('ERR_DID_REVOKED', 60_000);
  const before = await checks();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await checks()).toBe(before);
});

test('in the foreground the device is checked every minute', async () => {
  const { ports, watch } = setUp();
  ports.queryState.mockRejectedValueOnce(new Error('offline'));
  watch.setAppForeground(true);
  await vi.advanceTimersByTimeAsync(125_000);
  expect(ports.queryState).toHaveBeenCalledTimes(3);
  expect(ports.accountRevoked).toHaveBeenCalledTimes(1);
  watch.setAppForeground(false);
  await vi.advanceTimersByTimeAsync(125_000);
  expect(ports.queryState).toHaveBeenCalledTimes(3);
});
