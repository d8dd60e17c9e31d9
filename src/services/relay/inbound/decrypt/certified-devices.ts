import { canonicalDid, type DidHex } from '@/lib/did';
import { createSharedRuns } from '@/lib/shared-runs';
import { type PeerDeviceAddress, peerDeviceAddress } from '@/services/relay/inbound/relay-envelope';
import { getPrekeyBundle } from '@/services/relay/prekey-bundle';
import { b64ToHex } from '@/services/store/bytes';
import { storeListDevices } from '@/services/store/device-roster';

const reads = createSharedRuns<void>();
/**
 * Certified keys by device. They are kept, since a device never changes its key. Each is only valid
 * together with the account key that has certified it, because an account key may turn out to be
 * false.
 */
const known = new Map<PeerDeviceAddress, { ikPub: string; accountIkPub: string }>();
/** Device ids that messages have named, but that the sender's account has never listed so far. */
const foreign = new Set<PeerDeviceAddress>();

async function read(peer: DidHex, deviceHex: string): Promise<void> {
  const did = canonicalDid(peer);
  // Checks first whether the person has this device. `getPrekeyBundle` uses up one-time prekeys of
  // all their devices, so a made-up device id must not lead to it.
  const devices = await storeListDevices(did);
  const device = devices.find(({ deviceId }) => b64ToHex(deviceId) === deviceHex);
  if (device) foreign.delete(peerDeviceAddress(peer, deviceHex));
  else foreign.add(peerDeviceAddress(peer, deviceHex));
  if (!device || device.revoked) return;
  const { accountIkPub, devices: certified } = await getPrekeyBundle(did);
  for (const { deviceId, ikPub } of certified) {
    known.set(peerDeviceAddress(peer, deviceId), { ikPub, accountIkPub });
  }
}

export type CertifiedDevices = typeof certifiedDevices;

/**
 * Looks up which keys an account has certified for its devices. If a handshake uses another key,
 * its sender only pretends to be that device.
 */
export const certifiedDevices = {
  /**
   * Looks up the keys of a device. Never call this within the session lock, because it may have to
   * ask the store. Leave out `accountIkPub` if the account key isn't known yet.
   */
  async learn(peer: DidHex, deviceHex: string, accountIkPub?: string): Promise<void> {
    const address = peerDeviceAddress(peer, deviceHex);
    const device = known.get(address);
    const isKnown = device && (!accountIkPub || device.accountIkPub === accountIkPub);
    if (!isKnown) await reads.run(address, () => read(peer, deviceHex));
  },

  /**
   * The identity key that the account key has certified for a device. Undefined if none is known,
   * for example because the device was removed.
   */
  ikOf(address: PeerDeviceAddress, accountIkPub: string): string | undefined {
    const device = known.get(address);
    return device?.accountIkPub === accountIkPub ? device.ikPub : undefined;
  },

  /**
   * Whether the sender uses the id of a device that isn't theirs. Device id and number name a
   * message, so a stranger could otherwise use up the names of messages that the real device will
   * write.
   */
  isForeign: (address: PeerDeviceAddress): boolean => foreign.has(address),
};
