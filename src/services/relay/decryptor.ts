import { bytesToHex } from '@noble/hashes/utils.js';
import { bumpSync, timed } from '@/diagnostics/sync-timing';
import type { DecryptorDeps } from './decryptor-deps';
import { createDecryptLog } from './inbound/decrypt/decrypt-log';
import { failureReason } from './inbound/decrypt/failure-reason';
import { claimBody } from './inbound/decrypt/known-bodies';
import { loadSenderDevice, type Sender, saveSenderDevices } from './inbound/decrypt/sender-devices';
import { openWithSomeSession } from './inbound/decrypt/session-choice';
import type { PendingReason } from './inbound/protocol-policy';
import {
  journalIdOf,
  type PeerDeviceAddress,
  peerDeviceAddress,
  type RelayEnvelope,
  senderAddress,
} from './inbound/relay-envelope';

export * from './decryptor-deps';
export { devKeysFromSession, type OwnDeviceKeys } from './own-device-keys';

export type BatchDecryptor = Awaited<ReturnType<typeof prepareDecryptor>>;

/**
 * Reads what is needed to decrypt the given messages. Hold the session lock from here to `flush`.
 * Save the decrypted messages before you call `flush`, which saves the changed sessions.
 */
export async function prepareDecryptor(deps: DecryptorDeps, envelopes: readonly RelayEnvelope[]) {
  const senders = await timed('prepareSession', () => readSenders(deps, envelopes));
  bumpSync('sessionsLoaded', senders.size);

  const ownAddress = peerDeviceAddress(deps.selfDidHex, deps.selfDevKeys.deviceId);
  const log = createDecryptLog(deps.selfDevKeys.deviceId);
  const reasons = new Map<string, PendingReason>();

  function fail(envelope: RelayEnvelope, reason: PendingReason): null {
    reasons.set(journalIdOf(envelope), reason);
    return null;
  }

  return {
    /** Decrypts a message. Null if that isn't possible. */
    decrypt(envelope: RelayEnvelope): Uint8Array | null {
      const address = senderAddress(envelope);
      const peer = bytesToHex(envelope.sender);
      const peerAccountIkPub = deps.knownAccountIk(peer);
      if (!peerAccountIkPub) {
        log.passedOver(envelope, 'no-ik', '取不到对端 account-IK,跳过');
        return fail(envelope, 'no-ik');
      }
      const device = senders.get(address)?.device;
      if (!device) {
        log.passedOver(envelope, 'storage', '会话存储暂不可读,本批不解');
        return fail(envelope, 'storage');
      }

      const now = deps.now();
      const keys = {
        selfDevKeys: deps.selfDevKeys,
        peerAccountIkPub,
        peerDeviceIkPub: deps.devices.ikOf(address, peerAccountIkPub),
        isForeign: deps.devices.isForeign(address),
        isOwn: peer === deps.selfDidHex,
        isForSelf: bytesToHex(envelope.receiver) === deps.selfDidHex,
        ownSortsFirst: ownAddress < address,
        now,
      };
      try {
        const { plaintext, how } = openWithSomeSession(envelope, device, keys);
        if (device.highestSeq !== null) {
          device.highestSeq = Math.max(device.highestSeq, envelope.seq);
        }
        claimBody(envelope);
        deps.proveAccountIk(peer);
        log.opened(envelope, how, deps.now() - now);
        return plaintext;
      } catch (error) {
        const found = failureReason(error, envelope, keys, device);
        const reason = found === 'unproven' && !deps.doubtAccountIk(peer) ? 'forged' : found;
        if (reason === 'repeat') log.repeated(envelope);
        else log.failed(envelope, device, { reason, error, ms: deps.now() - now });
        return fail(envelope, reason);
      }
    },

    failReason: (envelope: RelayEnvelope): PendingReason | undefined =>
      reasons.get(journalIdOf(envelope)),

    flush: (): Promise<void> => saveSenderDevices(deps, Array.from(senders.values()), deps.now()),
  };
}

async function readSenders(
  deps: DecryptorDeps,
  envelopes: readonly RelayEnvelope[],
): Promise<Map<PeerDeviceAddress, Sender>> {
  const first = new Map(envelopes.map((envelope) => [senderAddress(envelope), envelope]));
  const read = async ([address, { sender, deviceId }]: [PeerDeviceAddress, RelayEnvelope]) => {
    const [peer, deviceHex] = [bytesToHex(sender), bytesToHex(deviceId)];
    const device = await loadSenderDevice(deps, peer, deviceHex, deps.now());
    return [address, { peer, deviceHex, device }] as const;
  };
  return new Map(await Promise.all(Array.from(first, read)));
}
