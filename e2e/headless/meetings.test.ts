import { expect } from 'vitest';
import { enterRoom } from '../../localnet/meetings/test-device.ts';
import { test } from '../kit.ts';
import { expectPhase, SLOW, startTalk } from './callers.ts';
import { join, type Person } from './person.ts';
import { seededRandom } from './seeded-random.ts';

const membersOf = async ({ phone }: Person) =>
  (await phone.meeting()).members.map(({ did }) => did).sort();

const all = (...people: Person[]) => people.map(({ did }) => did).sort();

test('a group meets: the host invites, mutes, removes and ends', async ({ startPhone }) => {
  const [ann, ben, cat] = await join(startPhone, 'ann', 'ben', 'cat');
  const walks = await ann.phone.makeGroup('Walks', [ben.did]);
  const meetingId = await ann.phone.startMeeting(walks, 'video');
  for (const { did, phone } of [ben, cat]) {
    const channel = did === ben.did ? 'group' : 'direct';
    expect(await ann.phone.inviteToMeeting(did, channel)).toBe(true);
    await expect.poll(phone.invitedTo, SLOW).toBe(meetingId);
    expect(await phone.joinMeeting()).toBe(true);
  }
  for (const person of [ann, ben, cat]) {
    await expect.poll(() => membersOf(person), SLOW).toEqual(all(ann, ben, cat));
    await expect
      .poll(async () => (await person.phone.meeting()).members.every(({ micOn }) => micOn), SLOW)
      .toBe(true);
  }

  const isBenMuted = async () =>
    (await cat.phone.meeting()).members.find(({ did }) => did === ben.did)?.mutedByHost;
  expect(await ann.phone.muteInMeeting(ben.did)).toEqual({ ok: true });
  await expect.poll(isBenMuted, SLOW).toBe(true);
  const refusal = { ok: false, message: '你不是主持人' };
  expect(await cat.phone.muteInMeeting(ben.did)).toEqual(refusal);

  const ticket = await cat.phone.meetingTicket();
  expect(await ann.phone.removeFromMeeting(cat.did)).toEqual({ ok: true });
  await expect.poll(cat.phone.whyMeetingEnded, SLOW).toBe('你已被主持人移出会议');
  await expect(enterRoom(ticket)).rejects.toThrow();
  await expect(cat.phone.roomToken(meetingId)).rejects.toMatchObject({ code: 'ERR_NOT_ELIGIBLE' });
  await expect.poll(() => membersOf(ben), SLOW).toEqual(all(ann, ben));

  await ann.phone.leaveMeeting();
  await expect.poll(() => ben.phone.meeting(), SLOW).toMatchObject({ meetingId: '' });
  for (const { phone } of [ann, ben]) {
    await expect
      .poll(async () => (await phone.talk(walks)).map(({ meeting }) => meeting?.kind), SLOW)
      .toEqual(expect.arrayContaining(['started', 'ended']));
  }
});

test('an invitation rings on all devices of a person, also one that was off, until one joins', async ({
  startPhone,
}) => {
  const [ida, jon] = await join(startPhone, 'ida', 'jon');
  const tablet = await startPhone('tablet');
  expect(await tablet.recover('google', 'jon@example.com')).toBe(jon.did);
  const group = await ida.phone.makeGroup('Devices', [jon.did]);
  const meetingId = await ida.phone.startMeeting(group);
  await tablet.stop();
  expect(await ida.phone.inviteToMeeting(jon.did)).toBe(true);
  await tablet.start();
  for (const device of [jon.phone, tablet])
    await expect.poll(device.invitedTo, SLOW).toBe(meetingId);

  expect(await tablet.joinMeeting()).toBe(true);
  await expect.poll(jon.phone.invitedTo, SLOW).toBeUndefined();
  expect(await jon.phone.joinMeeting()).toBe(false);
  await expect.poll(() => membersOf(ida), SLOW).toEqual(all(ida, jon));
});

test('whoever joins a meeting during a call is heard there, and the call is over', async ({
  startPhone,
}) => {
  const [kim, lee, max] = await join(startPhone, 'kim', 'lee', 'max');
  const meetingId = await kim.phone.startMeeting(await kim.phone.makeGroup('Calls', [lee.did]));
  for (const isAnswered of [false, true]) {
    await kim.phone.inviteToMeeting(lee.did);
    await expect.poll(lee.phone.invitedTo, SLOW).toBe(meetingId);
    if (isAnswered) await startTalk(max, lee);
    else await max.phone.call(lee.did);
    // Also while Max's call rings, Lee's phone already waits in that call's media room. It can be in
    // only one room, so it must leave this one to join Kim's meeting.
    await expect.poll(lee.phone.isInRoom, SLOW).toBe(true);

    expect(await lee.phone.joinMeeting()).toBe(true);
    await expect.poll(() => membersOf(kim), SLOW).toEqual(all(kim, lee));
    await expectPhase('idle', lee, max);
    expect(await lee.phone.devicesInUse()).toBe(1);
    await lee.phone.leaveMeeting();
  }
});

const ROUNDS = 6;
/**
 * How long the lists of members may take to agree. After an outage, the server needs 20 s to notice
 * that somebody is missing.
 */
const UNTIL_MISSED = { timeout: 90_000 };

/** Repeats an attempt until it succeeds, as people do after an outage. */
const insist = (attempt: () => Promise<boolean>) => expect.poll(attempt, SLOW).toBe(true);

test('eight phones come and go in one meeting, and all lists of members agree', async ({
  network,
  startPhone,
}) => {
  const [host, ...guests] = await join(
    startPhone,
    ...(['host', 'bo', 'cy', 'di', 'ed', 'fay', 'gus', 'hal'] as const),
  );
  const group = await host.phone.makeGroup('Eight', all(...guests));
  const meetingId = await host.phone.startMeeting(group);
  const random = seededRandom(Number(process.env.LIFE_SEED ?? 7));
  const muted = new Map([[host.did, false]]);
  const life: string[] = [];

  const acts = {
    async leaves({ did, phone }: Person) {
      muted.delete(did);
      await phone.leaveMeeting();
    },
    async isRemoved({ did }: Person) {
      muted.delete(did);
      await insist(async () => {
        await host.phone.removeFromMeeting(did);
        return !(did in (await listOf(host)));
      });
    },
    async isMuted({ did }: Person) {
      const isMuted = !muted.get(did);
      muted.set(did, isMuted);
      await insist(async () => {
        if ((await listOf(host))[did] !== isMuted) await host.phone.muteInMeeting(did);
        return (await listOf(host))[did] === isMuted;
      });
    },
    async stays() {},
  };
  async function comes({ did, phone }: Person): Promise<void> {
    await insist(() => host.phone.inviteToMeeting(did));
    await expect.poll(phone.invitedTo, SLOW).toBe(meetingId);
    await insist(phone.joinMeeting);
    muted.set(did, false);
  }
  const listOf = async ({ phone }: Person) =>
    Object.fromEntries(
      (await phone.meeting()).members.map(({ did, mutedByHost }) => [did, mutedByHost]),
    );

  for (let round = 0; round < ROUNDS; round += 1) {
    const lost = (['control channels', 'rooms'] as const)[round % 4];
    const bringBack = lost && (await network.takeAway(lost));
    await bringBack?.();
    await Promise.all(
      guests.map(async (guest, index) => {
        const names = Object.keys(acts) as (keyof typeof acts)[];
        const act = names[random(names.length)] ?? 'stays';
        const isInside = muted.has(guest.did);
        life.push(`${round}: ${index} ${isInside ? act : 'comes'}`);
        await (isInside ? acts[act] : comes)(guest);
      }),
    );
    for (const person of [host, ...guests]) {
      const isInside = muted.has(person.did);
      const expected = isInside ? Object.fromEntries(muted) : {};
      await expect
        .poll(() => listOf(person), { ...UNTIL_MISSED, message: life.join('\n') })
        .toEqual(expected);
    }
  }
});
