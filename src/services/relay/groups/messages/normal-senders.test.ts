import { expect, test, vi } from 'vitest';
import { startKeyPhones } from '../../../../../localnet/key-phones';
import { startLocalNetwork } from '../../../../../localnet/network';

test('whoever was just let in can read what the app says', async () => {
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const network = await startLocalNetwork();
  const { signIn } = startKeyPhones();
  const ben = await signIn(network.config, 'ben');
  const ann = await signIn(network.config, 'ann');
  // The module uses the phone that signed in last, which is Ann's.
  const { createNormalSenders } = await import('./normal-senders');
  const publishGroupMessage = vi.fn();
  const { sendGroup } = createNormalSenders({
    account: { session: () => ann.session, sameAccount: () => true, transport: () => ({}) },
    groupStore: ann.groupStore,
    groupTransport: { publishGroupMessage },
    epochs: { doubt: () => vi.fn() },
  } as never);

  const group = { ownerDid: ann.did, memberDids: [], name: 'Walks' };
  const { groupId } = await ann.normalGroups.createGroup(group);
  const { added } = await ann.normalGroups.addGroupMembers(groupId, [ben.did]);
  await sendGroup(groupId, 'The group has a new name');
  expect(publishGroupMessage).toHaveBeenCalledOnce();
  expect(await ann.keysOf(groupId)).toContain(added[0]?.epoch);
  await network.stop();
});
