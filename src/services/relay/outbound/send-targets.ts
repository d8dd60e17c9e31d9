import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import type { PreKeyBundle } from '@/services/crypto';
import { readSession, SessionStoreUnavailable } from '@/services/e2ee/ratchet-store';
import { isAnyCallMessageType } from '@/services/relay/call-signal';
import { getPrekeyBundle } from '@/services/relay/prekey-bundle';
import { storeGetAccountIK } from '@/services/store/account-calls';
import { b64ToHex } from '@/services/store/bytes';
import { type StoreDevice, storeListDevices } from '@/services/store/device-roster';
import { isReceiptType, messageKind } from '@/services/wire/message-kinds';
import type { MarkStage } from './send-trace';

/**
 * Before a call, the list of the peer's devices is read ahead. The call can use it for this long.
 */
const ROSTER_REUSE_MS = 10_000;

/**
 * The error code if this device doesn't belong to the user's account, usually because it was
 * removed. Stores answer with it, too.
 */
export const DEVICE_REMOVED = 'ERR_GRANT_INVALID';

/** A device that a message is encrypted for. */
export interface FanoutTarget {
  ownerHex: DidHex;
  ownerDid: Did;
  deviceHex: string;
}

interface Addressing {
  own: { did: Did; deviceId: string };
  peer: Did;
  messageType: number | undefined;
  /** Whether the user's other devices get no copy of the message. */
  peerOnly: boolean | undefined;
  mark: MarkStage;
}

/**
 * Finds the devices that a message is encrypted for. The result is empty if the peer has none. If
 * `chosenDeviceHex` has a session with this device, it is the only target.
 */
export async function findTargets(
  about: Addressing,
  chosenDeviceHex?: string,
): Promise<FanoutTarget[]> {
  const { own, peer, messageType } = about;
  const ownerHex = bodyOf(peer);
  const mayChoose = ownerHex !== bodyOf(own.did) && !isReceiptType(messageType);
  if (chosenDeviceHex && mayChoose) {
    const { state } = await readSession(ownerHex, chosenDeviceHex);
    if (state === 'have') {
      const device = chosenDeviceHex.slice(0, 8);
      console.log('[relay-service] fan-out: 指定设备', device, '(已有会话,不查设备名册)');
      return [{ ownerHex, ownerDid: peer, deviceHex: chosenDeviceHex }];
    }
  }
  return listTargets(about);
}

/**
 * Lists the peer's devices and, if they get a copy, the user's other devices. A device that was
 * removed from the identity can't send messages with such copies, except call messages, so that it
 * can still end its call.
 */
async function listTargets({
  own,
  peer,
  messageType = 0,
  peerOnly = false,
  mark,
}: Addressing): Promise<FanoutTarget[]> {
  const isToSelf = bodyOf(peer) === bodyOf(own.did);
  const { ownCopy, invitesTo } = messageKind(messageType);
  const isForPeerOnly = peerOnly || isToSelf || ownCopy === 'none';
  const read = async (did: Did, whose: 'peer' | 'self') => {
    mark(`${whose}_devices_start`);
    const reuse = invitesTo ? { maxStaleMs: ROSTER_REUSE_MS } : {};
    const devices = await storeListDevices(did, reuse);
    mark(`${whose}_devices_done`, { count: devices.length });
    const isSelf = ({ deviceId }: StoreDevice) => b64ToHex(deviceId) === own.deviceId;
    if (whose === 'self' && !isAnyCallMessageType(messageType) && devices.find(isSelf)?.revoked) {
      throw new CodedError(DEVICE_REMOVED, 'this device was removed');
    }
    return usable(did, devices, own.deviceId);
  };
  const [peers, others] = await Promise.all([
    read(peer, 'peer'),
    isForPeerOnly ? [] : read(own.did, 'self'),
  ]);
  mark('devices_ready', { count: peers.length });
  const others8 = others.map(({ deviceHex }) => deviceHex.slice(0, 8)).join(',');
  console.log(
    ...['[relay-service] fan-out: 对端', peers.length, '+ 自己其它设备', others.length],
    ...['| 本机=', own.deviceId.slice(0, 8), `自设备目标=[${others8}]`],
  );
  return peers.length > 0 ? [...peers, ...others] : [];
}

/**
 * Returns the error for a message to somebody who has no device. Only if they have deactivated their
 * identity, the message fails for good: others may just be changing phones.
 */
export async function noDevicesError(peer: Did): Promise<Error> {
  const account = await storeGetAccountIK(peer).catch(
    logFailure('[relay-service] not known whether the peer is deactivated:'),
  );
  return account?.accountIkPub && !account.valid
    ? Object.assign(new CodedError('ERR_DID_REVOKED', '该账号已注销'), { subjectDid: peer })
    : new CodedError('ERR_NO_DEVICES', '对端无可用设备(未注册/全吊销)');
}

/** Fetches the prekeys of devices without a session, and returns them by device id. */
export async function fetchMissingKeys(
  targets: readonly FanoutTarget[],
  { own, mark }: Addressing,
): Promise<Map<string, PreKeyBundle>> {
  mark('session_prefetch_start');
  const missing = new Map<DidHex, Did>();
  for (const { state, owner } of await Promise.all(targets.map(stateOf))) {
    if (state === 'unavailable') throw new SessionStoreUnavailable('send prefetch');
    if (state === 'none') missing.set(owner.ownerHex, owner.ownerDid);
  }
  const ownHex = bodyOf(own.did);
  const missSelf = missing.has(ownHex);
  mark('session_lookup_done', { missPeer: missing.size > Number(missSelf), missSelf });

  const fetch = async ([ownerHex, did]: [DidHex, Did]) => {
    const whose = ownerHex === ownHex ? 'self' : 'peer';
    mark(`${whose}_prekeys_start`);
    const { devices } = await getPrekeyBundle(did);
    mark(`${whose}_prekeys_done`);
    return devices.map((bundle) => [bundle.deviceId, bundle] as const);
  };
  const bundles = await Promise.all(Array.from(missing, fetch));
  mark('session_prefetch_done');
  return new Map(bundles.flat());
}

async function stateOf(owner: FanoutTarget) {
  const { state } = await readSession(owner.ownerHex, owner.deviceHex);
  return { state, owner };
}

/** The devices that messages can be sent to: all but revoked ones and this one. */
const usable = (
  ownerDid: Did,
  devices: readonly StoreDevice[],
  ownDeviceHex: string,
): FanoutTarget[] =>
  devices
    .filter(({ revoked }) => !revoked)
    .map(({ deviceId }) => ({
      ownerHex: bodyOf(ownerDid),
      ownerDid,
      deviceHex: b64ToHex(deviceId),
    }))
    .filter(({ deviceHex }) => deviceHex !== ownDeviceHex);
