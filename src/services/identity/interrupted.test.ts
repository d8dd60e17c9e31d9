import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { didHex } from '@/lib/did';
import { newPhone, type Phone, signInWithGoogle, startPhone } from '../../../localnet/app-phone';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';

let network: LocalNetwork;

beforeAll(async () => {
  network = await startLocalNetwork();
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterAll(() => network.stop());

const NEVER = new Promise<never>(() => {});

/**
 * Runs the task in a process that ends with its nth effect on the world: a server or the phone's
 * storage has done what it was asked, and nobody hears of it. Says whether it came to that.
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

/** What the screens do with somebody who signs in: they take back an identity or make one. */
async function signIn(phone: Phone, address: string): Promise<string> {
  const { recoverOidcSession, registerWithZkProof } = phone.identity;
  const credential = await signInWithGoogle(network, phone, address);
  const found = await recoverOidcSession(...credential);
  if (!found || found === 'revoked') return (await registerWithZkProof(...credential)).did;
  await phone.devices.saveDeviceSession(found.session, { strict: true });
  return found.did;
}

/** The store knows the identity and this device, and the credential gives back the right key. */
async function expectWhole({ identity, devices, store }: Phone, did: string, address: string) {
  const session = await devices.loadDeviceSession();
  expect(session?.did).toBe(did);
  expect(session && (await devices.selfDeviceState(session))).toBe('registered');

  const phone = { identity, devices, store, folder: '' };
  const credential = await signInWithGoogle(network, phone, address);
  const { oidcGateInput } = await import('./credential');
  const { ik } = await identity.recoverOidcIdentity(oidcGateInput(...credential));
  const accountIkPub = identity.toHex(ik.publicKey);
  expect(await store.storeGetAccountIK(did)).toEqual({ accountIkPub, valid: true });
}

const FLOWS = {
  /** Over what is left of a revoked identity, as that has to go first. */
  registration: {
    prepare: async (address: string) => {
      const phone = await startPhone(network.config);
      const did = await signIn(phone, address);
      const body = Buffer.from(didHex(did), 'hex').toString('base64');
      const account = network.state.accounts.get(body);
      if (account) network.state.accounts.set([body], { ...account, revoked: true });
      return newPhone();
    },
    run: async (phone: Phone, address: string) =>
      phone.identity.registerWithZkProof(...(await signInWithGoogle(network, phone, address))),
  },
  recovery: {
    prepare: async (address: string) => {
      await signIn(await startPhone(network.config), address);
      return newPhone();
    },
    run: signIn,
  },
  revocation: {
    prepare: async (address: string) => {
      const phone = await startPhone(network.config);
      await signIn(phone, address);
      return phone.folder;
    },
    run: async (phone: Phone, address: string) => {
      const [material, jwt, oidcKind, iss] = await signInWithGoogle(network, phone, address);
      const { did = '' } = (await phone.devices.loadDeviceSession()) ?? {};
      await phone.identity.revokeDid({ kind: 'oidc', jwt, oidcKind, iss, material }, did);
    },
  },
};

test.each(Object.entries(FLOWS))(
  'wherever the process ends during a %s, the next start has a whole identity',
  async (name, { prepare, run }) => {
    let n = 1;
    for (; n < 100; n += 1) {
      const address = `${name}-${n}@example.org`;
      const folder = await prepare(address);
      if (!(await isCutOff(n, folder, (phone) => run(phone, address)))) break;

      const phone = await startPhone(network.config, folder);
      await expectWhole(phone, await signIn(phone, address), address);
    }
    expect(n).toBeGreaterThan(8);
  },
  120_000,
);
