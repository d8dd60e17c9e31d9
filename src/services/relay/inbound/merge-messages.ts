import { bytesToHex } from '@noble/hashes/utils.js';
import type { MessageApi } from '@/core/message-api';
import { breathe, createBreather } from '@/lib/breather';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { InboundJournal, ReceiveSource } from './journal/inbound-journal';
import type { RelayEnvelope } from './relay-envelope';

export interface MergePorts {
  account: Pick<RunningAccount, 'sameAccount'>;
  chats: Pick<MessageApi, 'beginMergeBatch' | 'endMergeBatch'>;
  journal: Pick<InboundJournal, 'mergeGuarded' | 'openSettlement'>;
}

/**
 * Adds messages to their conversations, and updates and saves each conversation only once. Messages
 * that can't be added stay in the journal. Returns "over" if the identity isn't signed in any more.
 */
export async function mergeMessages(
  { account, chats, journal }: MergePorts,
  messages: readonly RelayEnvelope[],
  ownDid: Uint8Array,
  session: DeviceSession,
  source: ReceiveSource = 'store',
): Promise<'all' | 'some' | 'over'> {
  const settle = journal.openSettlement(session);
  const merged: RelayEnvelope[] = [];
  const noticed = new Set<string>();
  // Messages from stores take their breaks together with other background work. Live ones don't,
  // because they would have to wait for that work.
  const rest = source === 'store' ? breathe : createBreather();
  // Several messages are saved together. For a single live one that would only be a delay.
  const isBatch = source === 'store' || messages.length > 1;
  if (isBatch) chats.beginMergeBatch();
  try {
    for (const message of messages) {
      // A single live message is added without a break, because the next one doesn't wait for it. A
      // reaction could otherwise be added after the message that takes it back, and stay for good.
      if (isBatch) await rest();
      if (!account.sameAccount(session)) return 'over';
      const notice = noticeOf(message);
      if (!noticed.has(notice) && !(await journal.mergeGuarded(message, ownDid, source))) continue;
      merged.push(message);
      if (notice) noticed.add(notice);
    }
  } finally {
    if (isBatch) chats.endMergeBatch();
  }
  await settle(merged);
  if (!account.sameAccount(session)) return 'over';
  return merged.length === messages.length ? 'all' : 'some';
}

/**
 * The content of a notice from another device of the user, for example to fetch something again, or
 * "" for other messages. Of several equal notices in a batch, one is enough.
 */
const noticeOf = ({ messageType, sender, plaintext }: RelayEnvelope): string =>
  messageType === MSG_TYPE.ACCOUNT_SYNC && plaintext
    ? bytesToHex(sender) + bytesToHex(plaintext)
    : '';
