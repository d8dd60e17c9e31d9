import { router, Stack } from 'expo-router';
import type { ComponentType } from 'react';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import ConferenceRoute from '@/app/call/conference';
import ConferenceInviteRoute from '@/app/call/conference-invite';
import GroupInfoScreen from '@/app/group-info';
import { CallOverlay } from '@/components/call/call-overlay';
import { createDeferred } from '@/lib/deferred';
import { type Did, shortDid } from '@/lib/did';
import { conferenceActions } from '@/services/conference/conference-actions';
import * as control from '@/services/conference/conference-control';
import * as media from '@/services/conference/conference-media';
import {
  beginConference,
  conferenceState,
  endConference,
  markConferenceJoined,
  noteInvited,
  setConferenceConn,
  upsertMember,
} from '@/services/conference/conference-store';
import * as invites from '@/services/conference/invites/pending-conference-invites';
import { addContact } from '@/state/contacts';
import { setGroupMembers } from '@/state/groups';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { addOwnGroup } from './own-group';
import { signIn } from './sign-in';

vi.mock('@/services/conference/conference-media', async (original) => ({
  ...(await original<typeof media>()),
  connectConference: vi.fn(async () => 'ok'),
  setConferenceMedia: vi.fn(async () => ({ ok: true })),
}));
vi.mock('@/services/conference/invites/pending-conference-invites', async (original) => ({
  ...(await original<typeof invites>()),
  joinPendingInvite: vi.fn(() => new Promise(() => {})),
}));
vi.mock('@/services/conference/conference-control', async (original) => ({
  ...(await original<typeof control>()),
  inviteToConference: vi.fn(),
}));

const { clearPendingInvite, noteInvite } = invites;
const [ME, BEN, CAT] = ['a', 'b', 'c'].map((digit) => newDid(digit)) as [Did, Did, Did];

beforeAll(async () => {
  await signIn(ME);
  addContact(BEN, 'Ben');
  addContact(CAT, 'Cat');
});

beforeEach(() => {
  vi.clearAllMocks();
  endConference();
});

const WITH_CALLS = {
  './_layout.tsx': () => (
    <>
      <Stack screenOptions={{ headerShown: false }} />
      <CallOverlay />
    </>
  ),
};

async function open(page: string, more: Record<string, ComponentType> = {}) {
  const routes = {
    ...more,
    './chat.tsx': () => null,
    './call/conference.tsx': ConferenceRoute,
    './call/conference-invite.tsx': ConferenceInviteRoute,
    './group-info.tsx': GroupInfoScreen,
    './index.tsx': () => null,
  };
  const screen = await openRoutes(routes, page);
  const button = (name: string) => screen.getByRole('button', { name, exact: true });
  return { screen, button };
}

function begin(hostDid: Did, options?: Parameters<typeof beginConference>[5]): string {
  const { groupId } = addOwnGroup('owner');
  const member = { groupId, joinedEpoch: 0, status: 'active', role: 'member' } as const;
  setGroupMembers(
    groupId,
    [BEN, CAT].map((memberRef) => ({ ...member, memberRef })),
  );
  beginConference('meeting', Date.now(), { did: ME, name: 'Me' }, hostDid, groupId, options);
  const devices = { micOn: true, videoOn: false, speaking: false };
  upsertMember({ did: BEN, name: 'Ben', isSelf: false, ...devices });
  return groupId;
}

function beInvited(meetingId: string, inviterDid: Did, hostDid = inviterDid): void {
  const invite = {
    ...({ meetingId, mediaType: 'audio', hostDid, ts: Date.now() } as const),
    ...{ sfuWsUrl: '', sfuPeerId: '', mms: new Uint8Array(32), generation: 0 },
  };
  noteInvite({ invite, originGroupId: '', inviterDid });
}

test('a group meets when somebody calls it', async () => {
  const { id, groupId } = addOwnGroup('member');
  const host = vi.spyOn(conferenceActions, 'host').mockRejectedValueOnce(new Error('no server'));
  const { screen, button } = await open(`/group-info?id=${id}`);
  await button('音视频').click();
  await button('视频通话').click();
  await expect.element(screen.getByText('发起会议失败')).toBeVisible();
  host.mockImplementationOnce(async ({ self }) => {
    beginConference('meeting', Date.now(), self, self.did, groupId);
    return 'meeting';
  });
  await button('音视频').click();
  await button('语音通话').click();
  await expect.poll(() => location.pathname).toBe('/call/conference');
  expect(host).toHaveBeenLastCalledWith(expect.objectContaining({ groupId, mediaType: 'audio' }));
});

test('the host talks, and leaves', async () => {
  begin(ME);
  const { screen, button } = await open('/call/conference');
  await expect.poll(() => vi.mocked(media.connectConference).mock.calls.length).toBe(1);
  await expect.element(screen.getByText(/^2 人参与/)).toBeVisible();
  await button('开启麦克风').click();
  expect(media.setConferenceMedia).toHaveBeenCalledWith('audio', true, undefined);
  await expect.element(button('您正在发言')).toBeVisible();

  vi.mocked(media.setConferenceMedia).mockResolvedValueOnce({ ok: false, denied: false });
  await button('您正在发言').click();
  await expect.element(screen.getByText('麦克风切换失败')).toBeVisible();
  await expect.element(button('您正在发言')).toBeVisible();

  let fail = () => {};
  vi.mocked(media.setConferenceMedia).mockReturnValueOnce(
    new Promise((resolve) => {
      fail = () => resolve({ ok: false, denied: true });
    }),
  );
  await button('您正在发言').click();
  await button('开启麦克风').click();
  await button('您正在发言').click();
  fail();
  await button('开启麦克风').click();
  await expect.element(button('您正在发言')).toBeVisible();

  await button('离开').click();
  await expect.poll(() => conferenceState().meetingId).toBe('');
  await expect.poll(() => location.pathname).toBe('/');
});

test('a guest without sound and picture gets them as soon as there is a way', async () => {
  begin(BEN);
  vi.mocked(media.connectConference).mockResolvedValueOnce('failed');
  const { screen } = await open('/call/conference');
  await expect.element(screen.getByText('正在重连…')).toBeVisible();
  await expect
    .poll(() => vi.mocked(media.connectConference).mock.calls.length, { timeout: 5000 })
    .toBe(2);
});

test('whoever comes back to a meeting finds it as it was', async () => {
  begin(BEN);
  upsertMember({ did: ME, name: 'Me', isSelf: true, micOn: true, videoOn: false, speaking: false });
  setConferenceConn('connected');
  const { button } = await open('/call/conference');
  await expect.element(button('您正在发言')).toBeVisible();
  await expect.element(button('添加成员')).not.toBeInTheDocument();
  expect(media.connectConference).not.toHaveBeenCalled();
  await button('缩小').click();
  await expect.poll(() => location.pathname).toBe('/');
  expect(conferenceState()).toMatchObject({ meetingId: 'meeting', minimized: true });
});

test('a chat that was opened above the meeting outlasts it', async () => {
  begin(BEN);
  await open('/', { './_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} /> });
  router.push('/call/conference');
  await expect.poll(() => vi.mocked(media.connectConference).mock.calls.length).toBe(1);
  router.push('/chat');
  await expect.poll(() => location.pathname).toBe('/chat');
  endConference();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(location.pathname).toBe('/chat');
  router.back();
  await expect.poll(() => location.pathname).toBe('/');
});

test('an invitation can be ignored', async () => {
  begin(BEN, { seededFromInvite: true, mediaType: 'video', inviterDid: BEN });
  const { screen, button } = await open('/call/conference?invitedBy=Cat');
  await expect.element(screen.getByText('Ben 邀请你加入视频会议')).toBeVisible();
  await expect.element(button('更多')).not.toBeInTheDocument();
  await button('忽略').click();
  await expect.poll(() => location.pathname).toBe('/');
  expect([conferenceState().meetingId, vi.mocked(media.connectConference).mock.calls]).toEqual([
    '',
    [],
  ]);
});

test('an invitation names who has sent it, not whom their server calls the host', async () => {
  const { screen } = await open('/', WITH_CALLS);
  beInvited('false', BEN, CAT);
  await expect.element(screen.getByText('Ben 邀请你加入语音会议')).toBeVisible();
  clearPendingInvite();
});

test("somebody whom only the meeting's server names is shown without a name", async () => {
  begin(ME);
  const stranger = newDid('d');
  addContact(stranger, 'Dan');
  const devices = { micOn: true, videoOn: false, speaking: false };
  upsertMember({ did: stranger, name: 'Dan', isSelf: false, ...devices });
  const { button } = await open('/call/conference');
  await expect.element(button('Ben')).toBeVisible();
  await expect.element(button(shortDid(stranger))).toBeVisible();
  await expect.element(button('Dan')).not.toBeInTheDocument();
  noteInvited(stranger);
  await expect.element(button('Dan')).toBeVisible();
});

test('an invitation that rings behind other pages leads back to itself', async () => {
  const { button } = await open('/', WITH_CALLS);
  beInvited('ringing', BEN);
  await button('缩小').click();
  await expect.poll(() => location.pathname).toBe('/');
  await button('返回通话').click();
  await expect.element(button('加入')).toBeVisible();
  await button('缩小').click();
  clearPendingInvite();
  await expect.element(button('返回通话')).not.toBeInTheDocument();
});

test('whoever leaves the screen while they are still joining hears the meeting, and finds the way into it', async () => {
  const { button } = await open('/', WITH_CALLS);
  beInvited('joining', BEN);
  const join = createDeferred<boolean>();
  vi.mocked(invites.joinPendingInvite).mockReturnValueOnce(join.promise);
  await button('加入').click();
  await button('缩小').click();
  await expect.element(button('返回通话')).toBeVisible();
  markConferenceJoined();
  clearPendingInvite();
  join.resolve(true);
  await expect.poll(() => vi.mocked(media.connectConference).mock.calls.length).toBe(1);
  await button('返回会议').click();
  await expect.poll(() => location.pathname).toBe('/call/conference');
});

test('after a reload there is no meeting to show', async () => {
  await open('/call/conference?invitedBy=Ben');
  await expect.poll(() => location.pathname).toBe('/');
});

test('after a reload the address of a host leads back as well', async () => {
  beInvited('kept', ME);
  const { button } = await open('/call/conference?meetingId=kept');
  await expect.element(button('加入')).toBeVisible();
  await expect.poll(conferenceState).toMatchObject({ meetingId: 'kept', seededFromInvite: true });
  clearPendingInvite();
  await expect.poll(() => location.pathname).toBe('/');
});

test('people are invited once, and again when it failed', async () => {
  const groupId = begin(ME);
  const { screen, button } = await open(`/call/conference-invite?groupId=${groupId}`);
  await expect.element(button('邀请 Ben')).not.toBeInTheDocument();
  vi.mocked(control.inviteToConference).mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  await button('邀请 Cat').click();
  await expect.element(screen.getByText('邀请发送失败，请重试')).toBeVisible();
  await screen.getByRole('tab', { name: '联系人' }).click();
  await button('邀请 Cat').click();
  await expect.element(screen.getByText('已邀请')).toBeVisible();
  await expect.element(button('邀请 Cat')).toBeDisabled();
  const sent = vi.mocked(control.inviteToConference).mock.calls;
  expect(sent).toEqual([
    [CAT, 'group'],
    [CAT, 'direct'],
  ]);
});
