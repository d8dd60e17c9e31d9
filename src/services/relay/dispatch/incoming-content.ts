import { bytesToHex } from '@noble/hashes/utils.js';
import type { MessageApi } from '@/core/message-api';
import { chatDiag } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { receivedMessageName } from '@/lib/received-values';
import { decodeText } from '@/services/chat/codecs/payloads';
import { sentTime } from '@/services/chat/display-time';
import type * as ContactsSync from '@/services/contacts/contacts-sync';
import { did16 } from '@/services/e2ee/device-signer';
import { sessionAddr } from '@/services/relay/addresses';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { decodeEdit, decodeReaction } from '@/services/relay/message-changes';
import type { ReceiptLedger } from '@/services/relay/receipts/receipt-ledger';
import { advanceRecvHlc } from '@/services/relay/seq-hlc';
import { MSG_TYPE } from '@/services/wire/message-types';
import type * as ContactStore from '@/state/contacts';
import { decodeOrLog, type ReceivedMessage } from './received-message';

export interface IncomingContentPorts {
  chats: Pick<
    MessageApi,
    | 'appendIncomingMessage'
    | 'appendSyncedSent'
    | 'applyIncomingReaction'
    | 'applyIncomingEditByPeer'
    | 'allowsIncomingMsg'
  >;
  contactsSync: Pick<typeof ContactsSync, 'refreshBeforeRefusal'>;
  contactStore: Pick<typeof ContactStore, 'isBlocked'>;
  receipts: Pick<ReceiptLedger, 'recordRejected' | 'recordAccepted'>;
}

/**
 * Adds a message to the conversation with the peer, or applies an edit or a reaction to an earlier
 * one.
 */
export async function mergeContent(
  ports: IncomingContentPorts,
  received: ReceivedMessage,
  plaintext: Uint8Array,
): Promise<void> {
  const { message, peer, fromSelf, ownDid } = received;
  const { seq, messageType } = message;
  if (!peer) {
    const ctx = { seq: `${seq}`, type: `${messageType}`, fromMe: `${fromSelf}` };
    return chatDiag('receive', 'warn', `merge 丢弃:${nameOf(messageType)}定位不到对端`, { ctx });
  }
  // Reads the user's contacts once more before the message is refused, because it would never come
  // again. If that isn't possible now, the journal keeps the message for later.
  if (!fromSelf && !ports.chats.allowsIncomingMsg(peer)) {
    const refreshed = ports.contactsSync.refreshBeforeRefusal(ownDid, storedAt(message));
    // What somebody blocked writes doesn't wait: it would hold up others, and appear as new if the
    // user lifts the block meanwhile. The journal keeps it in case another device has lifted it.
    if (!ports.contactStore.isBlocked(peer)) await refreshed;
    else refreshed.catch(logFailure('[merge] end of a block not looked for:'));
  }
  if (messageType === MSG_TYPE.REACTION || messageType === MSG_TYPE.EDIT) {
    // Drops edits and reactions of people who may not write to the user. They could otherwise go on
    // talking by editing their old messages.
    if (!fromSelf && !ports.chats.allowsIncomingMsg(peer, storedAt(message))) return;
    const apply = messageType === MSG_TYPE.EDIT ? applyEdit : applyReaction;
    return apply(ports, peer, received, plaintext);
  }
  await mergeText(ports, peer, received, plaintext);
}

/** When the store got the message. Undefined if the message came live. */
const storedAt = ({ serverTimestamp }: RelayEnvelope): number | undefined =>
  serverTimestamp || undefined;

function nameOf(messageType: number): string {
  if (messageType === MSG_TYPE.REACTION) return '表情回应';
  return messageType === MSG_TYPE.EDIT ? '编辑' : '内容消息';
}

function applyReaction(
  ports: IncomingContentPorts,
  peer: Did,
  { fromSelf }: ReceivedMessage,
  plaintext: Uint8Array,
): void {
  const log = logFailure('[merge] REACTION 解析失败:');
  const reaction = decodeOrLog(() => decodeReaction(plaintext), log);
  if (!reaction) return;
  const { id, emoji, change } = reaction;
  ports.chats.applyIncomingReaction(peer, id, fromSelf ? 'me' : peer, emoji, change);
}

function applyEdit(
  ports: IncomingContentPorts,
  peer: Did,
  { message, senderDid, deviceHex }: ReceivedMessage,
  plaintext: Uint8Array,
): void {
  const log = logFailure('[merge] EDIT 解析失败:');
  const edit = decodeOrLog(() => decodeEdit(plaintext, message), log);
  if (!edit) return;
  const { id, text, editedAt, preview } = edit;
  const editor = { did: senderDid, deviceHex };
  ports.chats.applyIncomingEditByPeer(peer, id, text, editedAt, editor, preview);
}

async function mergeText(
  ports: IncomingContentPorts,
  peer: Did,
  { message, ownDid, fromSelf, deviceHex, ref }: ReceivedMessage,
  plaintext: Uint8Array,
): Promise<void> {
  const { seq, hlc } = message;
  const id = receivedMessageName(`${deviceHex}:${seq}`);
  if (!id) return chatDiag('receive', 'warn', 'a text without a sending device was dropped');
  const address = bytesToHex(sessionAddr(did16(ownDid), did16(peer)));
  await advanceRecvHlc(address, hlc.l, hlc.c, serverTimeNow());

  const content = {
    id,
    text: decodeText(plaintext),
    ts: sentTime(message),
    order: { ...hlc, dev: deviceHex, seq },
  };
  const origin = [peer.slice(7, 15), 'sndDev=', deviceHex.slice(0, 8), 'seq=', seq];
  if (fromSelf) {
    console.log('[merge] ★自同步 → 会话对端(receiver)=', ...origin, '→ 渲染为我发的');
    return ports.chats.appendSyncedSent(peer, { ...content, seq });
  }
  console.log('[merge] 收到对端消息 → 会话对端(sender)=', ...origin, '→ appendIncoming');
  const incoming = { ...content, ref, storedAt: storedAt(message) };
  const verdict = ports.chats.appendIncomingMessage(peer, incoming);
  const record =
    verdict === 'rejected' ? ports.receipts.recordRejected : ports.receipts.recordAccepted;
  await record(peer, deviceHex, seq);
}
