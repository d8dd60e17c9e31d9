import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { aTopic } from '@/services/groups/wire/group-wire-fixture';
import { type KeyPhone, startKeyPhones } from '../../../../../localnet/key-phones';
import { type LocalNetwork, startLocalNetwork } from '../../../../../localnet/network';

let network: LocalNetwork;
const { passTime, signIn } = startKeyPhones();

beforeAll(async () => {
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  network = await startLocalNetwork();
});
afterAll(() => network.stop());

/** Lets a phone react to a message of a group. It has to be the one that signed in last. */
async function startReacting({ session, groupStore }: KeyPhone) {
  const { createEpochCatchUp } = await import('./epoch-catch-up');
  const { createPrivacySenders } = await import('./privacy-senders');
  const { transport } = aTopic();
  const account = { session: () => session, sameAccount: () => true, transport: () => transport };
  const epochs = createEpochCatchUp(account);
  const { sendPrivacyGroupReactionWire } = createPrivacySenders({
    ...{ account, epochs, groupStore },
    keys: { maybeSendPrivacyKeyReq() {}, noteMissingPrivacyKey: async () => true },
  } as never);

  return async function react(groupId: string): Promise<string> {
    // The phone asks the store for the newest epoch again, as after a connection loss.
    epochs.forgetLooks();
    let outcome = '';
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    sendPrivacyGroupReactionWire(groupId, rowId(`${'ab'.repeat(32)}:1`), '👍', 'add').then(
      () => {
        outcome = 'sent';
      },
      ({ code }) => {
        outcome = code;
      },
    );
    while (!outcome) await passTime(1000);
    vi.useRealTimers();
    return outcome;
  };
}

test('after a removal, whoever leaves a private group silences nobody, but the next removal does', async () => {
  const ann = await signIn(network.config, 'ann');
  const [ben, cat] = [await signIn(network.config, 'ben'), await signIn(network.config, 'cat')];
  const dan = await signIn(network.config, 'dan');
  const react = await startReacting(dan);
  const { rekeyPrivacyGroup, removePrivacyMember } = await import(
    '@/services/groups/requests/privacy-group-requests'
  );
  const { getPrivacyRoster } = await import('@/services/groups/requests/privacy-group-roster');
  const { forgetPastRemovals, withoutPastRemovals } = await import(
    '@/services/groups/keys/past-removals'
  );

  // Dan's phone notes that Ben never had the new key when that key comes, or later when it shows
  // the group.
  for (const isNoted of [true, false]) {
    const { groupId } = await ann.privacyGroups.createPrivacyGroup(ann.did, 'Masks');
    for (const { did, flows, keysOf, privacyGroups } of [ben, cat, dan]) {
      await privacyGroups.joinPrivacyByInvite(did, await ann.inviteTo(groupId));
      await flows.onPrivacyGroupJoined(groupId);
      await vi.waitFor(async () => expect(await keysOf(groupId)).not.toEqual([]));
    }
    const owner = await ann.identityIn(groupId);
    await ann.flows.kickAndRotatePrivacyGroup(groupId, (await ben.identityIn(groupId)).signPub);
    const { members } = await getPrivacyRoster(groupId, await dan.identityIn(groupId));
    const present = members.filter(({ status }) => status === 'active');
    const expectNoted = () =>
      vi.waitFor(async () =>
        expect(await withoutPastRemovals(dan.did, groupId, members)).toEqual(present),
      );
    await expectNoted();
    if (!isNoted) {
      await forgetPastRemovals(dan.did, groupId);
      await dan.privacyGroups.refreshPrivacyGroupState(groupId);
      await expectNoted();
    }

    // Some stores begin an epoch when somebody leaves. While the owner is away, nobody makes a key
    // for it.
    await rekeyPrivacyGroup(groupId, 5, owner);
    expect(await react(groupId)).toBe('sent');
    await removePrivacyMember(groupId, (await cat.identityIn(groupId)).sign.publicKey, owner);
    expect(await react(groupId)).toBe('ERR_GROUP_KEY_REPLACED');
  }
});

test('a text is not refused because messaging still runs for another identity', async () => {
  const { createPrivacySenders } = await import('./privacy-senders');
  const { transport } = aTopic();
  const session = aDeviceSession();
  const account = { session: () => session, sameAccount: () => false, transport: () => transport };
  const { sendPrivacyGroup } = createPrivacySenders({ account } as never);
  const attempt = sendPrivacyGroup('ab'.repeat(32), 'Hello');
  await expect(attempt).rejects.toThrow('未启动');
});
