/** The store's part for identities, their devices, and the prekeys for writing to them. */

import { didHex } from '@/lib/did';
import { didFromAccountSeed } from '@/services/identity/account-seed';
import type { accounts as endpoints } from '../contract/accounts.ts';
import type { Handlers } from '../http.ts';
import { Refusal } from '../refusal.ts';
import type { Device, State } from '../state.ts';
import { usePayment } from './scan.ts';

const MOST_DEVICES = 10;

type Published = Omit<Device, 'revoked' | 'lastActiveAt' | 'onlineUntil'>;
type Prekey = Device['oneTimePrekeys'][number];

export function accountsServer(state: State, now: () => number): Handlers<typeof endpoints> {
  const { accounts, devices, deviceOwners, signers, spentPrekeys } = state;

  /**
   * Returns the device with this id. Throws a refusal if it wasn't published with this signing key.
   */
  function signing(did: string, deviceId: string, signerPub: string): Device {
    const device = devices.get(did, deviceId);
    if (device?.signerPub !== signerPub) {
      throw new Refusal(401, 'ERR_GRANT_INVALID', 'the device was not published with this signer');
    }
    return device;
  }

  function publish(did: string, published: Published): void {
    const { deviceId, signerPub } = published;
    if ((deviceOwners.get(deviceId) ?? did) !== did) {
      throw new Refusal(409, 'ERR_DEVICE_TAKEN', 'the device belongs to another identity');
    }
    deviceOwners.set([deviceId], did);
    signers.set([signerPub], { did, revoked: false });
    const others = devices.list(did).filter((other) => other.deviceId !== deviceId);
    devices.set([did, deviceId], {
      ...published,
      oneTimePrekeys: published.oneTimePrekeys.filter(isUnspent),
      revoked: false,
      lastActiveAt: now(),
      onlineUntil: devices.get(did, deviceId)?.onlineUntil ?? 0,
    });
    const active = others.filter(({ revoked }) => !revoked);
    active.sort((a, b) => b.lastActiveAt - a.lastActiveAt);
    for (const idle of active.slice(MOST_DEVICES - 1)) revoke(did, idle.signerPub);
  }

  function revoke(did: string, signerPub: string): void {
    // A device that isn't published yet can be revoked too, but not a device of another identity.
    if ((signers.get(signerPub)?.did ?? did) !== did) return;
    signers.set([signerPub], { did, revoked: true });
    const device = devices.list(did).find((each) => each.signerPub === signerPub);
    if (device) devices.set([did, device.deviceId], { ...device, revoked: true });
  }

  // A repeated request must not bring back prekeys that were given out in the meantime.
  const isUnspent = ({ pub }: Prekey) => !spentPrekeys.get(pub);

  function stock(device: Device, prekeys: Prekey[]) {
    const did = device.devicecert.did;
    const oneTimePrekeys = prekeys.filter(isUnspent);
    devices.set([did, device.deviceId], { ...device, oneTimePrekeys });
    return { opkTotal: oneTimePrekeys.length };
  }

  /**
   * Returns the keys for writing to this device. Each one-time prekey is given to one caller only.
   */
  function handOut(device: Device) {
    const { deviceId, deviceIkPub, signedPrekey, devicecert } = device;
    const bundle = { deviceId, deviceIkPub, signedPrekey, devicecert };
    const [oneTimePrekey, ...rest] = device.oneTimePrekeys;
    if (!oneTimePrekey) return bundle;
    spentPrekeys.set([oneTimePrekey.pub], true);
    devices.set([devicecert.did, deviceId], { ...device, oneTimePrekeys: rest });
    return { ...bundle, oneTimePrekey };
  }

  return {
    '/v1/users/exists': ({ address }) => {
      const account = accounts.get(address);
      return account && !account.revoked
        ? { exists: true, registeredAt: String(account.registeredAt) }
        : { exists: false };
    },
    '/v1/users/account-ik': ({ did }) => {
      const account = accounts.get(did);
      return account ? { accountIkPub: account.accountIkPub, valid: !account.revoked } : {};
    },

    '/v1/did/register': ({ accountIkPub, firstDevice, publicSignals, ...request }) => {
      const { did } = firstDevice.devicecert;
      if (did !== identityOf(publicSignals.accountSeed)) {
        throw new Refusal(400, 'ERR_BAD_REQUEST', 'the account seed belongs to another identity');
      }
      const known = accounts.get(did);
      if (known) {
        if (known.accountIkPub === accountIkPub && !known.revoked) {
          return { registeredAt: String(known.registeredAt) };
        }
        throw new Refusal(409, 'ERR_ALREADY_REGISTERED', 'the identity has another account key');
      }
      const { chain, txHash, payer } = request;
      if (chain && txHash && payer) usePayment(state, did, { chain, txHash, payer });
      const registeredAt = now();
      accounts.set([did], { accountIkPub, registeredAt, revoked: false });
      publish(did, firstDevice);
      return { registeredAt: String(registeredAt) };
    },
    '/v1/did/revoke': ({ did }) => {
      const account = accounts.get(did);
      if (!account) return {};
      accounts.set([did], { ...account, revoked: true });
      for (const device of devices.list(did)) {
        devices.set([did, device.deviceId], { ...device, revoked: true });
      }
      return {};
    },

    '/v1/users/login': ({ did, deviceId, grant }) => {
      const device = signing(did, deviceId, grant.signerPub);
      devices.set([did, deviceId], { ...device, lastActiveAt: now() });
      return {};
    },
    '/v1/devices': ({ did }) => ({
      devices: devices.list(did).map((device) => ({
        deviceId: device.deviceId,
        signerPub: device.signerPub,
        revoked: device.revoked,
        lastActiveAt: String(device.lastActiveAt),
        onlineUntil: String(device.onlineUntil),
        deviceLabel: device.deviceLabel,
        formFactor: device.formFactor,
      })),
    }),
    '/v1/devices/publish': ({ did, device }) => {
      publish(did, device);
      return {};
    },
    '/v1/devices/revoke': ({ did, signerPub }) => {
      revoke(did, signerPub);
      return {};
    },

    '/v1/users/prekeys': ({ did, deviceId, grant, oneTimePrekeys }) => {
      const device = signing(did, deviceId, grant.signerPub);
      const added = new Set(oneTimePrekeys.map(({ pub }) => pub));
      const kept = device.oneTimePrekeys.filter(({ pub }) => !added.has(pub));
      return stock(device, [...kept, ...oneTimePrekeys]);
    },
    '/v1/users/prekeys/replace': ({ did, deviceId, grant, oneTimePrekeys }) =>
      stock(signing(did, deviceId, grant.signerPub), oneTimePrekeys),
    '/v1/users/signed-prekey': ({ did, deviceId, grant, signedPrekey }) => {
      devices.set([did, deviceId], {
        ...signing(did, deviceId, grant.signerPub),
        signedPrekey,
      });
      return {};
    },
    '/v1/users/prekey-bundle': ({ did }) => {
      const account = accounts.get(did);
      if (!account) return { devices: [] };
      const reachable = devices.list(did).filter(({ revoked }) => !revoked);
      return { accountIkPub: account.accountIkPub, devices: reachable.map(handOut) };
    },
  };
}

const identityOf = (accountSeed: string) =>
  Buffer.from(didHex(didFromAccountSeed(BigInt(accountSeed))), 'hex').toString('base64');
