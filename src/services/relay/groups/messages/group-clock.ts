import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-time';
import type { GroupMessageItem } from '@/services/groups/requests/group-types';
import { groupAddr } from '@/services/relay/addresses';
import { advanceRecvHlc } from '@/services/relay/seq-hlc';

/** What is written from now on comes after the message. Nobody waits for it. */
export function absorbGroupHlc({ rawGroupId, order, fromMe }: GroupMessageItem): void {
  if (fromMe) return;
  const address = bytesToHex(groupAddr(hexToBytes(rawGroupId)));
  advanceRecvHlc(address, order.l, order.c, serverTimeNow()).catch(() => {});
}
