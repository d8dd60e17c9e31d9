import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { getNetPhase } from '@/services/relay/lifecycle/net-phase';
import { type AccountRuntimePorts, createAccountRuntime } from './account-runtime';

const DID = canonicalDid('a'.repeat(32));
const settled = () => new Promise((resolve) => setImmediate(resolve));

function setUp(changed: Partial<AccountRuntimePorts> = {}) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const steps: string[] = [];
  const step =
    <Result>(name: string, result: Result) =>
    async () => {
      steps.push(name);
      return result;
    };
  const { startAccountRuntime } = createAccountRuntime({
    loadDeviceSession: async () => ({ did: DID }) as DeviceSession,
    resolveStoreForDid: step('locate', 'http://store'),
    waitForFreshBlocks: step('blocks', []),
    loadWhoMayWrite: step('rules', undefined),
    setBlockListGate: () => void steps.push('gate'),
    switchMessaging: step('switch', undefined),
    stopMessaging: step('stop', undefined),
    syncOffline: step('sync', 0),
    markSyncedOnce: () => void steps.push('synced'),
    restoreSocialFromStore: step('restore', undefined),
    hydrateNotifyPrefs: async () => {},
    ...changed,
  });
  return { startAccountRuntime, steps };
}

const fail = async () => {
  throw new Error('offline');
};

test.each([
  {
    name: 'nobody is read before it is known who is blocked, and who may write',
    steps: ['locate', 'blocks', 'rules', 'gate', 'switch', 'restore', 'sync'],
  },
  {
    name: 'what fails holds up nothing, and nobody waits for a sync that does not come',
    ports: { waitForFreshBlocks: fail, switchMessaging: fail },
    steps: ['locate', 'rules', 'gate', 'restore', 'synced'],
  },
  {
    name: 'without keys nothing starts',
    ports: { loadDeviceSession: async () => null },
    steps: [],
  },
  { name: 'signed out, messaging stops', did: NOBODY, steps: ['stop'] },
])('$name', async ({ ports, did = DID, steps: expected }) => {
  const { startAccountRuntime, steps } = setUp(ports);
  startAccountRuntime(did);
  await settled();
  expect(steps).toEqual(expected);
});

test('strangers do not get in before the rules are there that keep them out', async () => {
  let tellRules = () => {};
  const open = vi.fn();
  const { startAccountRuntime } = setUp({
    loadWhoMayWrite: () => new Promise((resolve) => (tellRules = resolve)),
    setBlockListGate: (_did, ready) => void ready.then(open),
  });
  startAccountRuntime(DID);
  await settled();
  expect(open).not.toHaveBeenCalled();
  tellRules();
  await settled();
  expect(open).toHaveBeenCalledOnce();
});

test('a start that was ended says nothing more', async () => {
  let switched = () => {};
  let fresh = () => {};
  const { startAccountRuntime, steps } = setUp({
    switchMessaging: () => new Promise((resolve) => (switched = resolve)),
    waitForFreshBlocks: async (_did, onFresh) => {
      fresh = onFresh;
      return [];
    },
  });
  const end = startAccountRuntime(DID);
  await settled();
  end();
  fresh();
  switched();
  await settled();
  expect(steps).not.toContain('sync');
  expect(getNetPhase()).toBe('connecting');

  startAccountRuntime(DID)();
  await settled();
  expect(steps.filter((step) => step === 'gate')).toHaveLength(1);
});
