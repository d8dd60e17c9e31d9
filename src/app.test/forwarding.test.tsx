import { Stack } from 'expo-router';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import GroupInviteScreen from '@/app/group-invite';
import ForwardRoute from '@/app/group-invite-forward';
import type { Did } from '@/lib/did';
import { parseContactCard, parseInviteCard } from '@/services/chat/codecs/cards';
import { loadGroupInvite } from '@/services/groups/invites/group-invite-loader';
import {
  addConversation,
  addGroupConversation,
  appendSystemMessage,
  getConversations,
} from '@/state/chats';
import { addContact, blockPeer } from '@/state/contacts';
import { setForwardBuffer } from '@/state/forward-buffer';
import { setMuteAllUntil, upsertGroupMember, upsertMyGroup } from '@/state/groups';
import { newDid } from './new-did';
import { openRoute, openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/services/groups/invites/group-invite-loader');

const ME = newDid();
let people: { ann: Did; ben: Did; cleo: Did };

beforeAll(() => signIn(ME));

beforeEach(() => {
  people = { ann: newDid(), ben: newDid(), cleo: newDid() };
});

const textsTo = (did: string) =>
  getConversations()
    .find((conversation) => conversation.did === did)
    ?.messages.map(({ text }) => text);

test('chosen messages and a note reach every chosen chat in their order, once', async () => {
  const { ann, ben, cleo } = people;
  for (const [did, name] of [
    [ann, 'Ann'],
    [ben, 'Ben'],
    [cleo, 'Cleo'],
  ] as const) {
    addContact(did, name);
    addConversation(did);
  }
  setForwardBuffer(['one', 'two'].map((text) => ({ text, fwdOf: text })));
  const screen = await openRoute(ForwardRoute, '/group-invite-forward?forward=1');
  await screen.getByRole('button', { name: '选择' }).click();
  await screen.getByRole('checkbox', { name: 'Ann' }).click();
  await screen.getByRole('checkbox', { name: 'Cleo' }).click();
  await expect.element(screen.getByText('2 已选')).toBeVisible();
  await screen.getByRole('textbox', { name: '添加说明' }).fill(' Look ');
  // A second click must not forward anything again. Two separate clicks could be too slow to test
  // that, because the page may close after the first.
  await screen.getByRole('button', { name: '完成' }).dblClick();
  await expect.element(screen.getByText('已转发给 2 个会话')).toBeVisible();
  expect([ann, ben, cleo].map(textsTo)).toEqual([
    ['one', 'two', 'Look'],
    [],
    ['one', 'two', 'Look'],
  ]);
  await expect.poll(() => location.pathname).toBe('/');
});

test('a card goes to a contact to whom nobody has written yet, and to no blocked one', async () => {
  const { ann, ben, cleo } = people;
  addContact(ann, 'Dora');
  addContact(ben, 'Doris');
  addConversation(ben);
  blockPeer(ben);
  const screen = await openRoute(ForwardRoute, `/group-invite-forward?cardDid=${cleo}&cardName=C`);
  await screen.getByRole('textbox').fill('DOR');
  await expect.element(screen.getByText('没有可转发的会话')).toBeVisible();
  await screen.getByRole('tab', { name: '联系人' }).click();
  await expect.element(screen.getByRole('button', { name: 'Dora' })).toBeVisible();
  expect(screen.getByRole('button', { name: 'Doris' }).query()).toBeNull();
  await screen.getByRole('button', { name: 'Dora' }).click();

  await expect.element(screen.getByText('名片已发送给 Dora')).toBeVisible();
  expect(textsTo(ann)?.map(parseContactCard)).toEqual([{ did: cleo, name: 'C' }]);
});

test('the link into a private group reaches the other one, but no address', async () => {
  const gid = 'e'.repeat(32);
  const link = `kelbo://pgroup/${gid}#3.0.signature`;
  const invite = { ver: 3, isOwner: true, isInvalid: false, expiry: 0, link };
  vi.mocked(loadGroupInvite).mockResolvedValue(invite);
  const id = addGroupConversation(gid, 'Cabin', 'privacy');
  upsertMyGroup({ groupId: gid, role: 'owner', joinedAt: 1 });
  addContact(people.ann, 'Hanna');
  addConversation(people.ann);
  const routes = {
    './_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} />,
    './group-invite.tsx': GroupInviteScreen,
    './group-invite-forward.tsx': ForwardRoute,
  };
  const screen = await openRoutes(routes, `/group-invite?id=${id}`);
  await screen.getByRole('button', { name: '分享邀请' }).click();
  await screen.getByRole('button', { name: '转发' }).click();
  await expect.poll(() => location.pathname).toBe('/group-invite-forward');
  expect(decodeURIComponent(location.href)).not.toContain('signature');
  await screen.getByRole('button', { name: 'Hanna' }).click();
  await expect.element(screen.getByText('邀请已发送给 Hanna')).toBeVisible();
  const card = { gid, ver: 3, name: 'Cabin', count: 0, link };
  expect(textsTo(people.ann)?.map(parseInviteCard)).toEqual([card]);
});

test('whom one has only looked at comes after those one writes with', async () => {
  const { ann, ben, cleo } = people;
  addContact(ann, 'Gina');
  addContact(ben, 'Gustav');
  appendSystemMessage(addConversation(ann), 'Hi');
  addConversation(ben);
  const screen = await openRoute(ForwardRoute, `/group-invite-forward?cardDid=${cleo}`);
  const names = () => screen.getByText(/^(Gina|Gustav)$/).elements();
  await expect.poll(() => names().map((name) => name.textContent)).toEqual(['Gina', 'Gustav']);
});

test('no group is offered in which nobody would read it', async () => {
  const until = Date.now() + 3_600_000;
  const groups = { Free: 'a', Silent: 'b', Muted: 'c', Left: 'd' };
  for (const [name, digit] of Object.entries(groups)) {
    const groupId = digit.repeat(32);
    addGroupConversation(groupId, name);
    if (name !== 'Left') upsertMyGroup({ groupId, role: 'member', joinedAt: 1 });
    if (name === 'Silent') setMuteAllUntil(groupId, until);
    const self = {
      groupId,
      memberRef: ME,
      role: 'member',
      joinedEpoch: 1,
      status: 'active',
    } as const;
    if (name === 'Muted') upsertGroupMember({ ...self, muteUntil: until });
  }
  const screen = await openRoute(ForwardRoute, `/group-invite-forward?cardDid=${people.ann}`);
  await expect.element(screen.getByText('Free')).toBeVisible();
  expect(screen.getByText(/^(Silent|Muted|Left)$/).elements()).toEqual([]);
});

test('who was picked gets it, also when the search has gone on to others', async () => {
  const { ann, ben, cleo } = people;
  addContact(ann, 'Emil');
  addContact(ben, 'Frida');
  const screen = await openRoute(ForwardRoute, `/group-invite-forward?cardDid=${cleo}`);
  await screen.getByRole('tab', { name: '联系人' }).click();
  await screen.getByRole('button', { name: '选择' }).click();
  for (const name of ['Emil', 'Frida']) {
    await screen.getByRole('textbox', { name: '搜索' }).fill(name);
    await screen.getByRole('checkbox', { name }).click();
  }
  await screen.getByRole('button', { name: '完成' }).click();
  await expect.element(screen.getByText('名片已发送给 2 个会话')).toBeVisible();
  expect([ann, ben].map((did) => textsTo(did)?.length)).toEqual([1, 1]);
});

test('nothing is left to forward once the page was loaded again, so it closes', async () => {
  await openRoute(ForwardRoute, '/group-invite-forward?forward=1');
  await expect.poll(() => location.pathname).toBe('/');
});
