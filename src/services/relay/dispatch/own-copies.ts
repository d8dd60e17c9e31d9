import { bodyOf, type Did } from '@/lib/did';
import { did16 } from '@/services/e2ee/device-signer';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { OfflinePulls } from '@/services/relay/sync/offline-pulls';

interface OwnCopiesPorts {
  account: Pick<RunningAccount, 'session' | 'sameAccount'>;
  pullPeer: OfflinePulls['pullPeer'];
}

/**
 * Fetches messages that the user has sent from another device and that this one has missed. They
 * wait in the store, and the only hint is the peer's receipt, which goes to all devices.
 */
export function createOwnCopies({ account, pullPeer }: OwnCopiesPorts) {
  /**
   * `asked`: for each peer and sending device, the newest own message that was fetched because the
   * peer's receipt named it. `looks`: the running fetch for each peer.
   */
  const asked = new Map<string, number>();
  const looks = new Map<Did, Promise<unknown>>();

  return {
    /**
     * Fetches the messages that the peer's receipt names, if the user has sent them from other
     * devices. Returns whether any may have arrived, so that the receipt has to be applied again.
     */
    async fetchFor(
      peer: Did,
      marks: readonly { deviceHex: string; seq: number }[],
    ): Promise<boolean> {
      const own = account.session();
      if (!own) return false;
      const keyOf = (device: string) => `${bodyOf(own.did)}:${bodyOf(peer)}:${device}`;
      const news = marks
        .map(({ deviceHex, seq }) => ({ device: deviceHex.toLowerCase(), seq }))
        .filter(({ device, seq }) => {
          return device !== own.deviceId && seq > (asked.get(keyOf(device)) ?? -1);
        });
      if (news.length > 0) {
        for (const { device, seq } of news) asked.set(keyOf(device), seq);
        const look = pullPeer(peer, did16(own.did), undefined, () => account.sameAccount(own));
        looks.set(peer, look);
        const end = () => looks.get(peer) === look && looks.delete(peer);
        look.then(end, () => {
          end();
          // The user's own messages couldn't be fetched, so the peer's next receipt for them has to
          // start another fetch.
          for (const { device } of news) asked.delete(keyOf(device));
        });
      }
      const look = looks.get(peer);
      await look;
      return !!look && account.sameAccount(own);
    },
  };
}

export type OwnCopies = ReturnType<typeof createOwnCopies>;
