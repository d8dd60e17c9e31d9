import { hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-time';
import type { Did } from '@/lib/did';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { LinkPreview } from '@/services/chat/link-preview';
import { anchorFromLocalId } from '@/services/chat/messages/message-ids';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { MessageId } from '@/services/wire/relay-codec';
import type { HlcStamp } from './addresses';
import { encodeEnvelope, toEnvPreview } from './content-envelope';
import type { SendPlaintext } from './plaintext-sender';

interface MessageWireActionsPorts {
  session(): DeviceSession | null;
  sendPlaintext: SendPlaintext;
}

/** Tells a peer of reactions and edits. Only a message that was confirmed can have them. */
export function createMessageWireActions({ session, sendPlaintext }: MessageWireActionsPorts) {
  return {
    async sendReactionWire(
      peer: Did,
      id: MessageRowId,
      emoji: string,
      change: 'add' | 'remove',
    ): Promise<void> {
      const own = session();
      const anchorMsgId = anchorOf(id);
      if (!own || !anchorMsgId) return;
      const reaction = {
        targetMsgId: utf8ToBytes(id),
        reactorDid: did16(own.did),
        emoji,
        op: change === 'remove' ? 2 : 1,
        hlc: { physicalTime: serverTimeNow(), logicalCounter: 0 },
      };
      const messageType = MSG_TYPE.REACTION;
      const content = encodeEnvelope({ msgType: messageType, anchorMsgId, reaction });
      await sendPlaintext(peer, content, { messageType, anchorMsgId });
    },

    /** Also attaches a preview that was only found when the message had gone out. */
    async sendEditWire(
      peer: Did,
      id: MessageRowId,
      text: string,
      anchorHlc?: HlcStamp,
      preview?: LinkPreview,
    ): Promise<void> {
      const anchorMsgId = anchorOf(id);
      if (!anchorMsgId) return;
      const messageType = MSG_TYPE.EDIT;
      const content = encodeEnvelope({
        ...{ msgType: messageType, anchorMsgId, bodyInline: text },
        ...(preview && { linkPreview: toEnvPreview(preview) }),
      });
      await sendPlaintext(peer, content, { messageType, anchorMsgId, anchorHlc });
    },
  };
}

function anchorOf(id: MessageRowId): MessageId | null {
  const anchor = anchorFromLocalId(id);
  return anchor && { senderDeviceId: hexToBytes(anchor.deviceHex), senderSeq: anchor.seq };
}
