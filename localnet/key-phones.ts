import { vi } from 'vitest';
import type { BuildSettings } from '@/core/build-settings';
import type { Did } from '@/lib/did';
import type { SentMessage } from '@/services/relay/plaintext-sender';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { Message } from '@/services/wire/relay-codec';
import { startPhone } from './app-phone.ts';

export type KeyPhone = Awaited<ReturnType<Awaited<ReturnType<typeof startKeyPhones>>['signIn']>>;

/**
 * Phones in one process. They send real requests to the local stores, but pass messages directly to
 * each other while they are online.
 */
export function startKeyPhones() {
  const phones = new Set<KeyPhone>();
  /** Endings of store paths whose requests fail, "before" the store receives them or "after" it. */
  const failing = new Map<string, 'before' | 'after'>();
  let underWay = 0;

  function watchRequests(): void {
    const { fetch } = globalThis;
    const ask = async (...request: Parameters<typeof fetch>) => {
      underWay += 1;
      try {
        const answer = await fetch(...request);
        await answer.clone().arrayBuffer();
        return answer;
      } finally {
        underWay -= 1;
      }
    };
    vi.stubGlobal('fetch', async (...[url, init]: Parameters<typeof fetch>) => {
      const how = [...failing].find(([path]) => `${url}`.endsWith(path))?.[1];
      const answer = how === 'before' ? undefined : await ask(url, init);
      return answer && !how
        ? answer
        : Response.json({ error: { code: 'ERR_INTERNAL' } }, { status: 500 });
    });
  }

  /**
   * Lets fake time pass, but not while a phone waits for the store, because its request would time
   * out.
   */
  async function passTime(ms: number): Promise<void> {
    while (underWay > 0) await new Promise((resolve) => setImmediate(resolve));
    await vi.advanceTimersByTimeAsync(ms);
  }

  async function signIn(config: BuildSettings, address: string) {
    const phone = await startPhone(config);
    watchRequests();
    const did = await phone.enter(`${address}@example.com`);
    const { configureMessageDeps } = await import('@/core/message-deps');
    configureMessageDeps({ deviceSession: phone.devices });
    const session = await phone.devices.loadDeviceSession();
    if (!session) throw new Error('not signed in');

    const keyring = await import('@/services/groups/keys/group-keyring');
    const { putDerivedKeys } = await import('@/services/groups/keys/unconfirmed-keys');
    const { getGk } = await import('@/services/groups/privacy/privacy-gk');
    const { readPrivacyInviteLink } = await import(
      '@/services/groups/privacy/privacy-invite-store'
    );
    const groupStore = await import('@/state/groups');
    const normal = await import('@/services/groups/normal/create-normal-group-service');
    const { createPrivacyGroupService } = await import(
      '@/services/groups/privacy/create-privacy-group-service'
    );
    const { decodeMessage } = await import('@/services/wire/relay-codec');
    const { parsePrivacyKeyReq } = await import('@/services/groups/wire/privacy-group-transport');
    const { createGroupKeyFlows } = await import('@/services/relay/groups/keys/group-key-flows');
    const { bytesToHex, hexToBytes } = await import('@noble/hashes/utils.js');
    const { bodyOf } = await import('@/lib/did');
    const { readyAnnouncement } = await import(
      '@/services/groups/announcements/announcement-service'
    );

    const names = new Map<string, string>();
    const authSnapshot = () => ({ loggedIn: true, did, gen: 1 });
    const chats = {
      addGroupConversation(groupId: string, name: string) {
        if (!names.has(groupId)) names.set(groupId, name);
        return groupId;
      },
      conversationIdForGroup: (groupId: string) => (names.has(groupId) ? groupId : undefined),
      getConversation: () => undefined,
      removeConversation: (id: string) => void names.delete(id),
      updateRemark: (id: string, name: string) => void names.set(id, name),
      reviveConv() {},
      appendSystemMessage() {},
      broadcastGroupSystemMessage() {},
      allowsIncomingMsg: (sender: Did) => !self.strangers.has(sender),
      flushOutboxForGroup: vi.fn(async (_groupId: string) => {}),
    };
    const common = {
      ...{ authSnapshot, groups: groupStore.groupsStore, chats },
      setGroupAvatarRef() {},
      async readToEnd() {},
    };
    const privacyGroups = createPrivacyGroupService({ ...common, async notifyPrivacyLeave() {} });
    const normalGroups = normal.createNormalGroupService({
      ...common,
      inviteState: { setGroupInviteExpiry() {}, settlePendingInviteApplication: async () => {} },
      nameForOthers: (who: Did) => who,
      noteLeave: async () => {},
    } as never);

    let sent = 0;
    const lost = new Set<number>();
    const self = {
      ...{ did, session, groupStore, names, chats, isOnline: true },
      /** Whether the relay accepts this phone's direct messages and loses them. */
      isRobbed: false,
      ...{ normalGroups, privacyGroups },
      lines: [] as string[],
      /** Groups that this identity has asked to join. */
      applications: new Set<string>(),
      /** People whose messages this identity's settings don't allow. */
      strangers: new Set<Did>(),
      keysOf: async (groupId: string): Promise<number[]> =>
        (await keyring.heldGroupKeys(did, groupId)).map(({ epoch }) => epoch),
      keyOf: (groupId: string, epoch: number) => keyring.getGroupKey(did, groupId, epoch),
      putKey: (groupId: string, epoch: number, key: Uint8Array) =>
        keyring.putGroupKey(did, groupId, epoch, key),
      /**
       * Stores a group key as if this phone had derived it from an earlier one. The owner's key
       * replaces it if it turns out to be wrong.
       */
      stepTo: (groupId: string, epoch: number, key: Uint8Array) =>
        putDerivedKeys(did, groupId, [{ epoch, key }], false),
      async identityIn(groupId: string) {
        const identity = await getGk(did, groupId);
        if (!identity) throw new Error('no member');
        return { ...identity, signPub: bytesToHex(identity.sign.publicKey) };
      },
      /** Returns an invite link to a private group of which this identity is the owner. */
      async inviteTo(groupId: string): Promise<string> {
        const { signPub } = await self.identityIn(groupId);
        return (await readPrivacyInviteLink(did, groupId, 1, signPub)) ?? '';
      },
      clearKeys: (groupId: string) => keyring.clearGroupKeyRing(did, groupId),

      /** Handles another phone's message if it contains a private group's key or asks for one. */
      async hear(message: Message): Promise<void> {
        if (message.messageType === MSG_TYPE.PRIVACY_KEY_UPDATE) {
          await flows.claimPrivacyKeyUpdate(message, true);
        }
        const request = parsePrivacyKeyReq(message);
        if (request) flows.answerPrivacyKeyReq(message, request, true);
      },
    };
    const others = () => [...phones].filter((each) => each !== self && each.isOnline);
    const transport = {
      async publish(_topic: string, payload: Uint8Array) {
        if (!self.isOnline) throw new Error('offline');
        for (const other of others()) await other.hear(decodeMessage(payload));
      },
    };
    const flows = createGroupKeyFlows(
      {
        account: {
          session: () => session,
          sameAccount: () => true,
          transport: () => transport,
          isConnected: () => self.isOnline,
        },
        ...{ chats, groupStore, normalGroups, privacyGroups },
        contactStore: { isBlocked: () => false },
        contactsSync: { refreshBeforeRefusal: async () => {} },
        hasAppliedToGroup: async (_did: Did, groupId: string) => self.applications.has(groupId),
        sendMyGroupsSyncNotice: async () => {},
        announcements: {
          refreshAnnouncement: async () => {},
          resealAnnouncementIfNeeded: async () => {},
          readyAnnouncement,
        },
        lookUpNameForOthers: async (who: Did) => `${bodyOf(who).slice(0, 3)}`,
        async sendPlaintext(to: Did, frame: Uint8Array, { messageType }: { messageType: number }) {
          // A message to oneself is for one's other devices, and nobody in these tests has any.
          if (bodyOf(to) === bodyOf(did)) return null;
          if (!self.isOnline) throw new Error('offline');
          sent += 1;
          const message = { seq: sent, hlc: { l: 1, c: 0 } };
          if (self.isRobbed) {
            lost.add(message.seq);
            return message;
          }
          const sender = hexToBytes(bodyOf(did));
          for (const other of others().filter((each) => bodyOf(each.did) === bodyOf(to))) {
            if (messageType === MSG_TYPE.GROUP_KEY_DIST) {
              await other.flows.ingestGroupKey(sender, frame);
            } else void other.flows.onGroupKeyReq(sender, frame);
          }
          return message;
        },
        isMessageLost: async (_session: unknown, _peer: Did, { seq }: SentMessage) => lost.has(seq),
      } as never,
      {
        refreshGroupSubs() {},
        pullGroup: async () => true,
        async readToEnd() {},
        broadcastGroupSystem: async (_groupId, line) => void self.lines.push(line),
        async sendOwedLines() {},
      },
    );
    const member = Object.assign(self, { flows });
    phones.add(member);
    return member;
  }

  return { failing, passTime, signIn };
}
