import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-time';
import type { Did } from '@/lib/did';
import type { GroupMessageItem } from '@/services/groups/requests/group-types';
import type { PrivacyGroupItem } from '@/services/groups/wire/privacy-group-transport';
import { groupAddr } from '@/services/relay/addresses';
import { advanceRecvHlc, passSeq, pseudonymCounter } from '@/services/relay/seq-hlc';

/** What is written from now on comes after the message. Nobody waits for it. */
export function absorbGroupHlc({ rawGroupId, order, fromMe }: GroupMessageItem): void {
  if (fromMe) return;
  const address = bytesToHex(groupAddr(hexToBytes(rawGroupId)));
  advanceRecvHlc(address, order.l, order.c, serverTimeNow()).catch(() => {});
}

/**
 * In a private group all devices of a member speak with one key, and nobody could tell which of two
 * texts with one number was edited.
 */
export function absorbOwnSeq(
  self: Did,
  { fromMe, senderSignPubHex, order }: PrivacyGroupItem,
): void {
  if (fromMe) passSeq(pseudonymCounter(self, senderSignPubHex), order.seq).catch(() => {});
}
