import { bytesToHex } from '@noble/hashes/utils.js';
import type { MessageCommands } from '@/core/message-commands';
import { chatDiag } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-time';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { decodeText } from '@/services/chat/codecs/payloads';
import { displayTime } from '@/services/chat/display-time';
import { utf8Decode } from '@/services/crypto/utf8';
import { did16 } from '@/services/e2ee/device-signer';
import { sessionAddr } from '@/services/relay/addresses';
import { decodeEnvelope, fromEnvPreview } from '@/services/relay/content-envelope';
import { advanceRecvHlc } from '@/services/relay/seq-hlc';
import { MSG_TYPE } from '@/services/wire/message-types';
import { decodeOrLog, type ReceivedMessage } from './received-message';

export interface IncomingContentPorts
  extends Pick<
    MessageCommands,
    | 'appendIncomingMessage'
    | 'appendSyncedSent'
    | 'applyIncomingReaction'
    | 'applyIncomingEditByPeer'
  > {
  recordRejected(peer: Did, deviceHex: string, seq: number): Promise<void>;
  recordAccepted(peer: Did, deviceHex: string, seq: number): Promise<void>;
}

/** What belongs into the conversation with the peer. */
export async function mergeContent(
  ports: IncomingContentPorts,
  received: ReceivedMessage,
  plaintext: Uint8Array,
): Promise<void> {
  const { message, peer, fromSelf } = received;
  const { seq, messageType } = message;
  if (!peer) {
    const ctx = { seq: `${seq}`, type: `${messageType}`, fromMe: `${fromSelf}` };
    return chatDiag('receive', 'warn', `merge 丢弃:${nameOf(messageType)}定位不到对端`, { ctx });
  }
  if (messageType === MSG_TYPE.REACTION) return applyReaction(ports, peer, received, plaintext);
  if (messageType === MSG_TYPE.EDIT) return applyEdit(ports, peer, received, plaintext);
  await mergeText(ports, peer, received, plaintext);
}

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
  const reaction = decodeOrLog(() => decodeEnvelope(plaintext), log)?.reaction;
  if (!reaction?.targetMsgId.length) return;
  const target = utf8Decode(reaction.targetMsgId);
  const change = reaction.op === 2 ? 'remove' : 'add';
  ports.applyIncomingReaction(peer, target, fromSelf ? 'me' : peer, reaction.emoji, change);
}

function applyEdit(
  ports: IncomingContentPorts,
  peer: Did,
  { message, senderDid, deviceHex }: ReceivedMessage,
  plaintext: Uint8Array,
): void {
  const log = logFailure('[merge] EDIT 解析失败:');
  const envelope = decodeOrLog(() => decodeEnvelope(plaintext), log);
  const { anchorMsgId: anchor, bodyInline = '', linkPreview } = envelope ?? {};
  if (!anchor?.senderDeviceId.length) return;
  ports.applyIncomingEditByPeer(
    peer,
    `${bytesToHex(anchor.senderDeviceId)}:${anchor.senderSeq}`,
    bodyInline,
    displayTime(message),
    { did: senderDid, deviceHex },
    fromEnvPreview(linkPreview),
  );
}

async function mergeText(
  ports: IncomingContentPorts,
  peer: Did,
  { message, ownDid, fromSelf, deviceHex, ref }: ReceivedMessage,
  plaintext: Uint8Array,
): Promise<void> {
  const { seq, hlc } = message;
  const address = bytesToHex(sessionAddr(did16(ownDid), did16(peer)));
  await advanceRecvHlc(address, hlc.l, hlc.c, serverTimeNow());

  const content = {
    id: `${deviceHex}:${seq}`,
    text: decodeText(plaintext),
    ts: displayTime(message),
    order: { ...hlc, dev: deviceHex, seq },
  };
  const origin = [peer.slice(7, 15), 'sndDev=', deviceHex.slice(0, 8), 'seq=', seq];
  if (fromSelf) {
    console.log('[merge] ★自同步 → 会话对端(receiver)=', ...origin, '→ 渲染为我发的');
    return ports.appendSyncedSent(peer, { ...content, seq });
  }
  console.log('[merge] 收到对端消息 → 会话对端(sender)=', ...origin, '→ appendIncoming');
  const verdict = ports.appendIncomingMessage(peer, { ...content, ref });
  const record = verdict === 'rejected' ? ports.recordRejected : ports.recordAccepted;
  await record(peer, deviceHex, seq);
}
