import { randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import type { ConferenceRuntime } from '@/services/conference/create-conference-runtime';
import type { GroupMeetingInvite } from '@/services/conference/invites/group-invites';
import { InviteWindow, Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import type { ConferenceSession } from './conference-session';
import { createConferenceJoin, type JoinRequest } from './create-conference-join';
import { createConferenceStart } from './create-conference-start';

const [HOST, OTHER] = ['a', 'b'].map((digit) => canonicalDid(digit.repeat(32))) as [Did, Did];
const SFU = { apiUrl: 'https://sfu/sfu/v1', wsUrl: 'wss://sfu', peerId: 'sfu' };

function setUp() {
  const distributor = {
    seedInitialMms: vi.fn(async (mms: Uint8Array) => void mms.fill(0)),
    reinjectCurrent: async () => true,
  };
  const built = { distributor } as unknown as ConferenceRuntime;
  const runtimes = {
    buildConferenceRuntime: vi.fn((): ConferenceRuntime | null => built),
    discardConferenceRuntime: vi.fn(),
  };
  const snapshot = Snapshot.create({
    ...{ ownerDid: HOST, createdAtMs: 1234n, instanceId: randomBytes(16) },
  });
  const runtime = { connectMedia: vi.fn(async () => {}), dispose: vi.fn(async () => {}) };
  const join = vi.fn(async () => {});
  const self = { did: HOST };
  const session = { runtime, join, self, channel: { getSnapshot: () => snapshot } };
  const conference = { session } as unknown as ConferenceSession;
  const openSession = vi.fn(async () => conference);
  const signedInDid = vi.fn(() => HOST);
  const start = () =>
    createConferenceStart({ runtimes, signedInDid, locateSfu: async () => SFU })({
      ...{ groupId: 'group', mediaType: 'video', selfDid: HOST, openSession },
    });

  const invite: GroupMeetingInvite = {
    ...{ meetingId: 'ABEiM0RVZneImaq7zN3u_w', mediaType: 'audio', hostDid: OTHER, ts: 1 },
    ...{ sfuApiUrl: SFU.apiUrl, sfuWsUrl: SFU.wsUrl, sfuPeerId: SFU.peerId, generation: 4 },
    ...{ mms: randomBytes(32), instanceId: snapshot.instanceId },
    inviteWindow: InviteWindow.create({}),
  };
  const enter = (changes: Partial<JoinRequest> = {}) =>
    createConferenceJoin({ runtimes })({
      ...{ invite, originGroupId: 'group', session: conference.session, answeredAtMs: 5 },
      ...changes,
    });
  return {
    built,
    conference,
    distributor,
    enter,
    invite,
    join,
    runtime,
    runtimes,
    self,
    signedInDid,
    snapshot,
    start,
  };
}

test('a meeting starts before the host is heard and seen', async () => {
  const { start, runtime, runtimes, conference, distributor } = setUp();
  runtime.connectMedia.mockRejectedValue(new Error('no media'));
  const { startedAt, media, meetingIdStr } = await start();
  expect([startedAt, meetingIdStr.length]).toEqual([1234, 22]);
  expect(distributor.seedInitialMms).toHaveBeenCalledWith(expect.any(Uint8Array), 0);
  await conference.keys?.();

  await expect(media).rejects.toThrow('no media');
  expect(runtimes.discardConferenceRuntime).toHaveBeenCalledOnce();
  expect(runtime.dispose).toHaveBeenCalledOnce();
});

test('a start that fails leaves nothing behind', async () => {
  const { start, runtime, runtimes, distributor } = setUp();
  distributor.seedInitialMms.mockRejectedValueOnce(new Error('no keys'));
  await expect(start()).rejects.toThrow('no keys');
  expect(runtimes.discardConferenceRuntime).toHaveBeenCalledOnce();
  expect(runtime.dispose).toHaveBeenCalledOnce();
  runtimes.buildConferenceRuntime.mockReturnValue(null);
  await expect(start()).rejects.toThrow('无设备会话');
  expect(runtime.dispose).toHaveBeenCalledTimes(2);
});

test.each([
  ['while a server was looked for', OTHER],
  ['while the meeting was opened', HOST],
])('a meeting does not start for whoever signed in %s', async (_name, opener) => {
  const { start, self, signedInDid, runtime, runtimes } = setUp();
  self.did = opener;
  signedInDid.mockReturnValue(OTHER);
  await expect(start()).rejects.toThrow('identity changed');
  expect(runtime.connectMedia).not.toHaveBeenCalled();
  expect(runtimes.discardConferenceRuntime).toHaveBeenCalledOnce();
  expect(runtime.dispose).toHaveBeenCalledOnce();
});

test('whoever joins has the secret of the invite, which outlasts the try', async () => {
  const { enter, invite, distributor, join } = setUp();
  const mms = invite.mms.slice();
  expect(await enter()).toMatchObject({ mediaType: 'audio' });
  expect(join).toHaveBeenCalledWith(invite.inviteWindow, 5);
  expect(distributor.seedInitialMms).toHaveBeenCalledWith(expect.any(Uint8Array), 4);
  expect(invite.mms).toEqual(mms);
});

test('an invite to an earlier meeting of that name admits nobody', async () => {
  const { enter, join, snapshot } = setUp();
  snapshot.instanceId = randomBytes(16);
  await expect(enter()).rejects.toThrow('invalid group invitation binding');
  expect(join).not.toHaveBeenCalled();
});

test.each([
  ['while it is admitted', 0, 0],
  ['once everything is built', 1, 1],
  ['while the keys come', 2, 1],
])('a join that is no longer wanted %s ends there', async (_name, stillWanted, discarded) => {
  const { enter, runtimes } = setUp();
  let looks = 0;
  const isCurrent = () => looks++ < stillWanted;
  await expect(enter({ isCurrent })).rejects.toThrow('conference join canceled');
  expect(runtimes.discardConferenceRuntime).toHaveBeenCalledTimes(discarded);
});
