import type { Did } from '@/lib/did';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { LinkPreview } from '@/services/chat/link-preview';
import { did16 } from '@/services/e2ee/device-signer';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { HlcStamp } from './addresses';
import type { RunningAccount } from './lifecycle/running-account';
import { anchorOf, encodeEdit, encodeReaction, type ReactionChange } from './message-changes';
import type { SendPlaintext } from './plaintext-sender';

interface MessageWireActionsPorts {
  account: Pick<RunningAccount, 'session'>;
  sendPlaintext: SendPlaintext;
}

/**
 * Sends reactions and edits to a peer. Does nothing if the message that they belong to hasn't been
 * sent itself.
 */
export function createMessageWireActions({ account, sendPlaintext }: MessageWireActionsPorts) {
  return {
    async sendReactionWire(
      peer: Did,
      id: MessageRowId,
      emoji: string,
      change: ReactionChange,
    ): Promise<void> {
      const own = account.session();
      const anchorMsgId = anchorOf(id);
      if (!anchorMsgId) return;
      if (!own) throw new Error('relay-service 未启动');
      const content = encodeReaction(anchorMsgId, id, emoji, change, did16(own.did));
      await sendPlaintext(peer, content, { messageType: MSG_TYPE.REACTION, anchorMsgId });
    },

    /**
     * Sends an edit. Also used to add a link preview that was found only after the message was
     * sent.
     */
    async sendEditWire(
      peer: Did,
      id: MessageRowId,
      text: string,
      anchorHlc?: HlcStamp,
      preview?: LinkPreview,
      editedAt?: number,
    ): Promise<void> {
      const anchorMsgId = anchorOf(id);
      if (!anchorMsgId) return;
      const content = encodeEdit(anchorMsgId, { text, preview, editedAt });
      await sendPlaintext(peer, content, { messageType: MSG_TYPE.EDIT, anchorMsgId, anchorHlc });
    },
  };
}
