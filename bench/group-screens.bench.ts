import { openApp } from './browser/open-app.ts';
import { compare } from './measure.ts';

const { openPhone, close } = await openApp();
const page = await openPhone();

/** The name of a person without a nickname consists of the ends of the DID. */
const OWN_NAME = 'aaa…aaa';

/** Creates an own group with this many members. Returns the id of its conversation. */
const makeGroup = (size: number): Promise<string> =>
  page.evaluate((size) => {
    const { canonicalDid, chats, groups } = appStores();
    const { did } = chats.authSnapshot();
    const groupId = String(size).padStart(32, '0');
    const id = chats.addGroupConversation(groupId, `${size} sailors`);
    const member = { groupId, joinedEpoch: 0, status: 'active' } as const;
    groups.upsertMyGroup({ groupId, role: 'owner', joinedAt: 1 });
    groups.setGroupMembers(groupId, [
      { ...member, memberRef: did, role: 'owner' },
      ...Array.from({ length: size - 1 }, (_, index) => ({
        ...member,
        memberRef: canonicalDid(String(index).padStart(32, 'b')),
        role: 'member' as const,
      })),
    ]);
    return id;
  }, size);

/** Opens a page, waits until it shows the text, and goes back to the start page. */
const open = (address: string, text: string) =>
  page.evaluate(
    async ([address = '', text = '']) => {
      const { router } = appStores();
      router.push(address);
      while (!document.body.textContent.includes(text)) await new Promise(requestAnimationFrame);
      router.dismissAll();
      while (document.body.textContent.includes(text)) await new Promise(requestAnimationFrame);
    },
    [address, text],
  );

const [few, many] = [await makeGroup(3), await makeGroup(500)];

await compare('opening the conversation of a group of 500, against one of 3', {
  work: () => open(`/group/${many}`, '500 sailors'),
  yardstick: () => open(`/group/${few}`, '3 sailors'),
  atMost: 1.5,
});
await compare('opening the member list of a group of 500, against one of 3', {
  work: () => open(`/group-members?id=${many}`, OWN_NAME),
  yardstick: () => open(`/group-members?id=${few}`, OWN_NAME),
  atMost: 1.5,
});

await close();
