import { bytesToHex } from '@noble/hashes/utils.js';
import { chatDeviceSession } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { timed } from '@/diagnostics/sync-timing';
import { bodyOf, type DidHex } from '@/lib/did';
import { verifyGrant } from '@/services/crypto';
import * as ratchetStore from '@/services/e2ee/ratchet-store';
import { accountIks } from './account-iks';
import { type CertifiedDevices, certifiedDevices } from './inbound/decrypt/certified-devices';
import { handshakeFor } from './inbound/decrypt/decrypt-envelope';
import type { SessionStorage } from './inbound/decrypt/sender-devices';
import { createReceiveBatchLifetime, type ReceiveBatchLifetime } from './inbound/receive-commit';
import type { RelayEnvelope } from './inbound/relay-envelope';
import { devKeysFromSession, type OwnDeviceKeys } from './own-device-keys';

type AccountIks = Omit<typeof accountIks, 'forgetAccountIk'>;

/** What the signed-in device needs to decrypt messages. */
export interface DecryptorDeps extends SessionStorage, AccountIks {
  /** The signed-in user's DID as 32 hex digits, without "did:zq:". */
  selfDidHex: DidHex;
  /** This device's `ik`. Its sessions are stored under this key. */
  ikPub: string;
  /** This device's keys. They change with the prekeys, so read the property again for each use. */
  readonly selfDevKeys: OwnDeviceKeys;
  devices: CertifiedDevices;
  receiveBatches: ReceiveBatchLifetime;
  now(): number;
  dispose(): void;
}

/** Loads what this device needs to decrypt messages. Null if nobody is signed in. */
export async function defaultDecryptorDeps(): Promise<DecryptorDeps | null> {
  const session = await chatDeviceSession().loadDeviceSession();
  if (!session) return null;

  const own = accountIks.knownAccountIk(bodyOf(session.did));
  if (own && !verifyGrant(session.grant, own)) accountIks.forgetAccountIk(bodyOf(session.did));
  let selfDevKeys = devKeysFromSession(session);
  const dispose = chatDeviceSession().subscribeDeviceSessionSaved((saved) => {
    const isSame = saved.did === session.did && saved.deviceId === session.deviceId;
    if (isSame) selfDevKeys = devKeysFromSession(saved);
  });
  return {
    ...ratchetStore,
    hasPendingInit: async (peer, deviceHex) =>
      (await ratchetStore.loadPendingInit(peer, deviceHex)) !== null,
    selfDidHex: bodyOf(session.did),
    ikPub: session.ikPub,
    get selfDevKeys() {
      return selfDevKeys;
    },
    ...accountIks,
    devices: certifiedDevices,
    receiveBatches: createReceiveBatchLifetime(),
    now: serverTimeNow,
    dispose,
  };
}

/**
 * Looks up the senders' account keys. Await this before you ask for the session lock, otherwise
 * everybody who needs the lock waits for the store. Never fails: a message whose keys are missing
 * is tried again later.
 */
export async function warmPeerAccountIks(
  deps: DecryptorDeps,
  envelopes: readonly RelayEnvelope[],
): Promise<void> {
  const senders = envelopes.filter(({ sender }) => sender.length > 0);
  const beginners = senders.filter((envelope) => handshakeFor(envelope, deps.selfDevKeys.deviceId));
  const peers = senders.map(({ sender }) => bytesToHex(sender));
  await Promise.all([
    timed('prepareIk', () => warmPeerAccountIkHexes(deps, peers)),
    ...beginners.map(({ sender, deviceId }) =>
      deps.devices
        .learn(bytesToHex(sender), bytesToHex(deviceId), deps.knownAccountIk(bytesToHex(sender)))
        .catch(() => {}),
    ),
  ]);
}

export async function warmPeerAccountIkHexes(
  deps: Pick<DecryptorDeps, 'getPeerAccountIk'>,
  peers: readonly DidHex[],
): Promise<void> {
  await Promise.allSettled(Array.from(new Set(peers), (peer) => deps.getPeerAccountIk(peer)));
}
