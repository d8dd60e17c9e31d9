import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Did, didHex } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { newPhone, type Phone, startPhone } from '../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';
import { JOURNEY_MS } from '../../../test/patience';

let network: LocalNetwork;

beforeAll(async () => {
  network = await startLocalNetwork();
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterAll(() => network.stop());

const NEVER = new Promise<never>(() => {});

/**
 * Runs the task in a process that stops right after its nth request to a server or access to
 * storage: that one succeeds, but the app never learns of it. Resolves to false if the task
 * finished before.
 */
async function isCutOff(n: number, folder: string, task: (phone: Phone) => Promise<unknown>) {
  let isArmed = false;
  let effects = 0;
  let end = () => {};
  const ended = new Promise<true>((resolve) => {
    end = () => resolve(true);
  });
  const phone = await startPhone(network.config, folder, async (work) => {
    if (!isArmed) return work();
    effects += 1;
    if (effects > n) return NEVER;
    const result = await work();
    if (effects < n) return result;
    end();
    return NEVER;
  });
  isArmed = true;
  return Promise.race([ended, task(phone).then(() => false)]);
}

/**
 * Checks that the servers know the identity and its device, and that the account key can be
 * restored.
 */
async function expectWhole(phone: Phone, did: Did, address: string) {
  const { identity, devices, store } = phone;
  const session = await devices.loadDeviceSession();
  expect(session?.did).toBe(did);
  expect(session && (await devices.selfDeviceState(session))).toBe('registered');

  const credential = await phone.signIn(address);
  const { oidcGateInput } = await import('./credential');
  const { ik } = await identity.recoverOidcIdentity(oidcGateInput(...credential));
  const accountIkPub = identity.toHex(ik.publicKey);
  expect(await store.storeGetAccountIK(did)).toEqual({ accountIkPub, valid: true });
}

const FLOWS = {
  'first registration': {
    prepare: async () => newPhone(),
    run: (phone: Phone, address: string) => phone.enter(address),
  },
  /** Registers while a revoked identity's backup still exists, which has to be removed first. */
  registration: {
    prepare: async (address: string) => {
      const phone = await startPhone(network.config);
      const did = await phone.enter(address);
      const body = Buffer.from(didHex(did), 'hex').toString('base64');
      const account = network.state.accounts.get(body);
      if (account) network.state.accounts.set([body], { ...account, revoked: true });
      return newPhone();
    },
    run: (phone: Phone, address: string) => phone.enter(address),
  },
  recovery: {
    prepare: async (address: string) => {
      await (await startPhone(network.config)).enter(address);
      return newPhone();
    },
    run: (phone: Phone, address: string) => phone.enter(address),
  },
  revocation: {
    prepare: async (address: string) => {
      const phone = await startPhone(network.config);
      await phone.enter(address);
      return phone.folder;
    },
    run: async (phone: Phone, address: string) => {
      const [material, jwt, oidcKind, iss] = await phone.signIn(address);
      const { did = NOBODY } = (await phone.devices.loadDeviceSession()) ?? {};
      await phone.identity.revokeDid({ kind: 'oidc', jwt, oidcKind, iss, material }, did);
    },
  },
};

test.each(Object.entries(FLOWS))(
  'wherever the process ends during a %s, the next start has a whole identity',
  async (name, { prepare, run }) => {
    let n = 1;
    for (; n < 100; n += 1) {
      const address = `${name.replace(' ', '-')}-${n}@example.org`;
      const folder = await prepare(address);
      if (!(await isCutOff(n, folder, (phone) => run(phone, address)))) break;

      const phone = await startPhone(network.config, folder);
      await expectWhole(phone, await phone.enter(address), address);
      // The phone recognises its own unfinished key.
      if (name === 'first registration') expect(phone.questions).not.toContain('missing');
    }
    expect(n).toBeGreaterThan(8);
  },
  JOURNEY_MS,
);
