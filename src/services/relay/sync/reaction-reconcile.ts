import { bytesToHex, concatBytes, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { MessageRowId, SendTarget } from '@/services/chat/chat-records';
import { anchorFromLocalId } from '@/services/chat/messages/message-ids';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { groupAddr, sessionAddr } from '@/services/relay/addresses';
import type { DecryptorDeps } from '@/services/relay/decryptor';
import type { GroupFlows } from '@/services/relay/groups/group-flows';
import type { InboundJournal } from '@/services/relay/inbound/journal/inbound-journal';
import { type MergePorts, mergeMessages } from '@/services/relay/inbound/merge-messages';
import { messageFromEnvelope } from '@/services/relay/inbound/relay-envelope';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { onWakuPayloadAsync } from '@/services/relay/waku-payload';
import { bytesToB64, u64BE } from '@/services/store/bytes';
import { resolveStoreForSession } from '@/services/store/store-route';
import { listReactions, parsePulled, type StoredMessage } from '@/services/store/stored-messages';
import { encodeMessage } from '@/services/wire/relay-codec';

export const REACTION_RECHECK_MS = 600_000;

const NEWEST = 40;

interface ReactionReconcilePorts extends MergePorts {
  account: Pick<RunningAccount, 'session' | 'deps' | 'sameAccount'>;
  groups: Pick<GroupFlows, 'mergeGroupReaction'>;
  journal: Pick<InboundJournal, 'journalFor' | 'mergeGuarded' | 'openSettlement'>;
}

/**
 * Fetches the reactions to a conversation's newest messages, because some may have been sent while
 * this device wasn't connected.
 */
export function createReactionReconcile(ports: ReactionReconcilePorts) {
  const { account, groups, journal } = ports;
  /**
   * When the reactions to each message were last fetched, the earliest time first. The keys name
   * the conversation and the message.
   */
  const checkedAt = new Map<string, number>();

  function forgetOld(now: number): void {
    for (const [key, at] of checkedAt) {
      if (now - at < REACTION_RECHECK_MS) return;
      checkedAt.delete(key);
    }
  }

  async function mergeOfPeer(
    reaction: StoredMessage,
    session: DeviceSession,
    deps: DecryptorDeps,
  ): Promise<void> {
    const ownDid = did16(session.did);
    const payload = encodeMessage(messageFromEnvelope(parsePulled(reaction)));
    const messages = await onWakuPayloadAsync(payload, ownDid, deps, journal.journalFor(session));
    await mergeMessages(ports, messages, ownDid, session);
  }

  /**
   * Fetches missed reactions to the conversation's newest messages. `ids` must be in the order of
   * the conversation, because only the last ones are checked.
   */
  async function reconcileReactions(
    target: SendTarget,
    ids: readonly MessageRowId[],
    cancel: { readonly cancelled: boolean },
  ): Promise<void> {
    const [session, deps] = [account.session(), account.deps()];
    if (!session || !deps || ids.length === 0) return;
    const address = addressOf(target, session);
    const store = await resolveStoreForSession(address).catch(() => null);
    if (!store) return;

    const merge = (reaction: StoredMessage) =>
      'peerDid' in target
        ? mergeOfPeer(reaction, session, deps)
        : groups.mergeGroupReaction(target, reaction);
    const scope = 'peerDid' in target ? 's' : 'g';
    for (const id of ids.slice(-NEWEST)) {
      if (cancel.cancelled || !account.sameAccount(session)) return;
      const key = `${bytesToHex(address)}|${id}`;
      const now = serverTimeNow();
      const targetMsgId = encodedId(id);
      forgetOld(now);
      if (!targetMsgId || checkedAt.has(key)) continue;

      checkedAt.set(key, now);
      const request = { targetMsgId, addr: bytesToB64(address), scope } as const;
      const reactions = await listReactions(store, request).catch(() => null);
      if (!reactions) checkedAt.delete(key);
      for (const reaction of reactions ?? []) {
        if (!account.sameAccount(session)) return;
        // A damaged reaction must not keep the others from being shown.
        await merge(reaction).catch(() => {});
      }
    }
  }

  return { reconcileReactions };
}

function addressOf(target: SendTarget, { did }: DeviceSession): Uint8Array {
  if ('peerDid' in target) return sessionAddr(did16(did), did16(target.peerDid));
  const groupId = 'groupId' in target ? target.groupId : target.privacyGroupId;
  return groupAddr(hexToBytes(groupId));
}

/**
 * How the store names a message. In private groups the sender is named by a signing key, but the
 * store only knows the first half of that key.
 */
function encodedId(id: MessageRowId): string | undefined {
  const anchor = anchorFromLocalId(id);
  const device = anchor?.deviceHex.slice(0, 32) ?? '';
  if (!anchor || !/^[0-9a-f]{32}$/i.test(device)) return undefined;
  return bytesToB64(concatBytes(hexToBytes(device), u64BE(anchor.seq)));
}
