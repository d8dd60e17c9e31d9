import { type Did, type DidHex, normalizeDid } from '@/lib/did';
import { createSharedRuns } from '@/lib/shared-runs';
import type { PreKeyBundle } from '@/services/crypto';
import { type PeerDeviceAddress, peerDeviceAddress } from '@/services/relay/inbound/relay-envelope';
import { getPrekeyBundle } from '@/services/relay/prekey-bundle';
import { b64ToHex } from '@/services/store/bytes';
import { storeListDevices } from '@/services/store/device-roster';

interface CertifiedDevicesPorts {
  listDevices(did: Did): Promise<{ deviceId: string; revoked?: boolean }[]>;
  /** Only devices that the account key vouches for. */
  getPrekeyBundle(
    did: Did,
  ): Promise<{ accountIkPub: string; devices: Pick<PreKeyBundle, 'deviceId' | 'ikPub'>[] }>;
}

export type CertifiedDevices = ReturnType<typeof createCertifiedDevices>;

/**
 * The identity keys that accounts have certified for their devices. A handshake under any other key
 * comes from somebody who only claims to be that device.
 */
function createCertifiedDevices(ports: CertifiedDevicesPorts) {
  const reads = createSharedRuns<void>();
  /** For good, since a device keeps its key as long as its id. But the account key may prove false. */
  const known = new Map<PeerDeviceAddress, { ikPub: string; accountIkPub: string }>();
  /** Of no device that their account has or had. */
  const foreign = new Set<PeerDeviceAddress>();

  async function read(peer: DidHex, deviceHex: string): Promise<void> {
    const did = normalizeDid(peer);
    // Each look at the keys costs the peer a one-time prekey, so nobody may cause it with mere names.
    const devices = await ports.listDevices(did);
    const device = devices.find(({ deviceId }) => b64ToHex(deviceId) === deviceHex);
    if (device) foreign.delete(peerDeviceAddress(peer, deviceHex));
    else foreign.add(peerDeviceAddress(peer, deviceHex));
    if (!device || device.revoked) return;
    const { accountIkPub, devices: certified } = await ports.getPrekeyBundle(did);
    for (const { deviceId, ikPub } of certified) {
      known.set(peerDeviceAddress(peer, deviceId), { ikPub, accountIkPub });
    }
  }

  return {
    /** Asks the store if need be, so never within the session lock. The account key may not be known yet. */
    async learn(peer: DidHex, deviceHex: string, accountIkPub?: string): Promise<void> {
      const address = peerDeviceAddress(peer, deviceHex);
      const device = known.get(address);
      const isKnown = device && (!accountIkPub || device.accountIkPub === accountIkPub);
      if (!isKnown) await reads.run(address, () => read(peer, deviceHex));
    },

    /** Undefined for a device that nobody has learned of under this account key. */
    ikOf(address: PeerDeviceAddress, accountIkPub: string): string | undefined {
      const device = known.get(address);
      return device?.accountIkPub === accountIkPub ? device.ikPub : undefined;
    },

    /**
     * Whether somebody writes under the id of a device that isn't theirs. Device and number name a message, so
     * they could use up the names of what somebody else is about to write.
     */
    isForeign: (address: PeerDeviceAddress): boolean => foreign.has(address),
  };
}

export const certifiedDevices = createCertifiedDevices({
  listDevices: (did) => storeListDevices(did),
  getPrekeyBundle: (did) => getPrekeyBundle(did),
});
