import type { DeviceSession } from '@/services/e2ee/device-record';
import { noteTextKey } from '@/services/groups/keys/unconfirmed-texts';
import type { EpochCatchUp } from './epoch-catch-up';
import { createRefusedTexts, type OutgoingText, type RefusedTextsPorts } from './refused-texts';

interface TextPublishingPorts extends RefusedTextsPorts {
  epochs: Pick<EpochCatchUp, 'isUnsure'>;
  /** Makes sure that this device has the group's newest key. */
  catchUp(groupId: string): Promise<void>;
}

/**
 * Publishes texts so that everybody who is in the group can read them. If the store is away when a
 * text is written, this device may not know yet that somebody has joined, and encrypts the text with
 * a key that the newcomer doesn't have. Once the store has answered, such a text is published again
 * with the newest key. Until then it doesn't count as sent.
 */
export function createTextPublishing(ports: TextPublishingPorts) {
  const { epochs, catchUp, sealingEpoch } = ports;
  const publishHeard = createRefusedTexts(ports);

  return async function publishReadable(
    session: DeviceSession,
    groupId: string,
    text: OutgoingText,
  ): Promise<void> {
    const isUnsure = epochs.isUnsure(groupId);
    let sealedWith: number | undefined;
    async function publish(): Promise<void> {
      sealedWith = await sealingEpoch(groupId);
      await noteTextKey(session.did, groupId, text.order.seq);
      await text.publish();
    }
    await publishHeard(session, groupId, { ...text, publish });
    if (!isUnsure || sealedWith === undefined) return;
    await catchUp(groupId);
    if ((await sealingEpoch(groupId)) > sealedWith) await publish();
  };
}
