import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import type { GroupMessageItem } from '@/services/groups/requests/group-types';
import type { PrivacyGroupItem } from '@/services/groups/wire/privacy-group-transport';
import { groupAddr } from '@/services/relay/addresses';
import { advanceRecvHlc, passSeq, pseudonymCounter } from '@/services/relay/seq-hlc';

/**
 * Moves this device's clock for the group past a received message, so that the user's next text
 * comes after it. The caller needn't wait until the clock is saved.
 */
export function absorbGroupHlc({ rawGroupId, order, fromMe }: GroupMessageItem): void {
  if (fromMe) return;
  const address = bytesToHex(groupAddr(hexToBytes(rawGroupId)));
  advanceRecvHlc(address, order.l, order.c, serverTimeNow()).catch(() => {});
}

/**
 * Makes sure that this device's next text gets a higher number than one that the user has sent from
 * another device. In a private group, all devices of a member use one key. If two texts had the
 * same number, nobody could tell which of them an edit means.
 */
export function absorbOwnSeq(
  self: Did,
  { fromMe, senderSignPubHex, order }: PrivacyGroupItem,
): void {
  if (fromMe) passSeq(pseudonymCounter(self, senderSignPubHex), order.seq).catch(() => {});
}
