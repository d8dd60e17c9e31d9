import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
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

  /**
   * Asks the members for the group's keys, but not too often. If the build setting `GROUP_KEY_STEP`
   * is off, only the owner gives keys, so the owner has nobody to ask.
   */
  function maybeSendPrivacyKeyReq(groupId: string): void {
    const isOwner = ports.groupStore.getMyGroup(groupId)?.role === 'owner';
    if ((isOwner && !GROUP_KEY_STEP) || restLeftMs(groupId) > 0) return;
    askedAt.set(groupId, serverTimeNow());
    void sendPrivacyKeyReq(groupId);
  }

  const restLeftMs = (groupId: string): number =>
    (askedAt.get(groupId) ?? Number.NEGATIVE_INFINITY) + PAUSE_MS - serverTimeNow();

  return {
    sendPrivacyKeyReq,
    maybeSendPrivacyKeyReq,

    /**
     * Asks the members for a key that texts wait for. If they were asked a moment ago, they are
     * asked again after a pause, unless the key has come by then: whoever has it may have been
     * offline. Never fails.
     */
    async askForTexts(groupId: string, isMissing: () => Promise<boolean>): Promise<void> {
      const ms = restLeftMs(groupId);
      if (ms > 0) await pause(ms);
      if (ms <= 0 || (await isMissing())) maybeSendPrivacyKeyReq(groupId);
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
