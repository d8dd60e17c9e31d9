import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { traceKey } from '@/services/groups/keys/key-trace';
import { publishPrivacyKeyReq } from '@/services/groups/wire/privacy-group-transport';
import { asPseudonym } from '@/services/relay/groups/group-sending';
import { asMember, type MemberPorts } from './as-member';

const PAUSE_MS = 20_000;

export type PrivacyKeyRequests = ReturnType<typeof createPrivacyKeyRequests>;

/** Asks all members of a private group for its keys, with one message to the group. */
export function createPrivacyKeyRequests(ports: MemberPorts) {
  const askedAt = new Map<string, number>();
  /**
   * The key requests that this device has sent. The next pull also brings them, and this device
   * must not answer them.
   */
  const sent = new Set<string>();

  /**
   * Asks a private group's members for its keys. Never fails, because this device asks again when
   * it receives a message whose key it lacks.
   */
  async function sendPrivacyKeyReq(groupId: string): Promise<void> {
    await asMember(ports, groupId, async (member, step) => {
      const transport = ports.account.transport();
      if (!transport) return;
      const sending = await step(asPseudonym(transport, member));
      sent.add(`${member.signPub}:${sending.seq}`);
      await publishPrivacyKeyReq(sending);
      traceKey('asked', groupId);
    }).catch(logFailure('[relay-service] 补钥请求信标发送失败(忽略):'));
  }

  return {
    sendPrivacyKeyReq,

    /**
     * Asks the members for the group's keys, but not too often. If the build setting
     * `GROUP_KEY_STEP` is off, only the owner gives keys, so the owner has nobody to ask.
     */
    maybeSendPrivacyKeyReq(groupId: string): void {
      const isOwner = ports.groupStore.getMyGroup(groupId)?.role === 'owner';
      const now = serverTimeNow();
      if (isOwner && !GROUP_KEY_STEP) return;
      if (now - (askedAt.get(groupId) ?? Number.NEGATIVE_INFINITY) < PAUSE_MS) return;
      askedAt.set(groupId, now);
      void sendPrivacyKeyReq(groupId);
    },

    /**
     * Whether this device sent a request for the group's keys. `signPub` alone only tells which
     * member did.
     */
    isOwnRequest: (signPub: string, seq: number): boolean => sent.has(`${signPub}:${seq}`),

    forgetRequests(): void {
      askedAt.clear();
      sent.clear();
    },
  };
}
