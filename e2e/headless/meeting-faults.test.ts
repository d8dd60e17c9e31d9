import { expect } from 'vitest';
import { pause } from '@/lib/wait';
import type { LocalNetwork } from '../../localnet/network.ts';
import { test } from '../kit.ts';
import { SLOW } from './callers.ts';
import { join, type Person } from './person.ts';

/**
 * A phone gives up a meeting only after 20 s without a connection, so this is longer than `SLOW`.
 */
const UNTIL_GIVEN_UP = { timeout: 90_000 };

const isIn = async ({ phone }: Person) => (await phone.meeting()).meetingId !== '';
const namesIn = async ({ phone }: Person) => (await phone.meeting()).members.length;

/** The first person starts a meeting, and the others join it. */
async function meet(host: Person, ...guests: Person[]) {
  const group = await host.phone.makeGroup(
    'Meeting',
    guests.map(({ did }) => did),
  );
  const meetingId = await host.phone.startMeeting(group);
  for (const { did, phone } of guests) {
    await host.phone.inviteToMeeting(did);
    await expect.poll(phone.invitedTo, SLOW).toBe(meetingId);
    expect(await phone.joinMeeting()).toBe(true);
  }
  for (const person of [host, ...guests]) {
    await expect.poll(() => namesIn(person), SLOW).toBe(1 + guests.length);
  }
  return { group, meetingId };
}

async function takeAll(network: LocalNetwork): Promise<() => Promise<void>> {
  const back = [await network.takeAway('control channels'), await network.takeAway('rooms')];
  return async () => {
    for (const bringBack of back) await bringBack();
  };
}

/** Expects that the person's phone has left the meeting and turned off microphone and camera. */
async function expectOut(person: Person, reason: string | null): Promise<void> {
  await expect.poll(() => isIn(person), UNTIL_GIVEN_UP).toBe(false);
  expect(await person.phone.whyMeetingEnded()).toBe(reason);
  await expect.poll(person.phone.isInRoom, SLOW).toBe(false);
  await expect.poll(person.phone.devicesInUse, SLOW).toBe(0);
}

test('a meeting outlasts a short outage and ends with a long one, in which none can start', async ({
  network,
  startPhone,
}) => {
  const [ann, ben, cat] = await join(startPhone, 'ann', 'ben', 'cat');
  const alone = await cat.phone.makeGroup('Alone');
  await meet(ann, ben);
  const bringBack = await takeAll(network);
  await pause(3000);
  await bringBack();
  for (const { phone } of [ann, ben]) {
    const members = [{ reconnecting: false }, { reconnecting: false }];
    await expect.poll(phone.meeting, SLOW).toMatchObject({ conn: 'connected', members });
  }

  const bringBackLater = await takeAll(network);
  await expect(cat.phone.startMeeting(alone)).rejects.toThrow();
  for (const person of [ann, ben]) await expectOut(person, '通话已中断');
  await expectOut(cat, null);
  await bringBackLater();
  await cat.phone.startMeeting(alone);
});

test('a host who leaves without a connection has ended the meeting once it is back', async ({
  network,
  startPhone,
}) => {
  const [hua, gil] = await join(startPhone, 'hua', 'gil');
  await meet(hua, gil);
  const bringBack = await network.takeAway('control channels');
  await hua.phone.leaveMeeting();
  await expectOut(hua, null);
  await bringBack();
  await expectOut(gil, null);
});

test('who goes without a word is missed, and the meeting ends with its host', async ({
  startPhone,
}) => {
  const [host, dan, eve, fay] = await join(startPhone, 'host', 'dan', 'eve', 'fay');
  await meet(host, dan, eve, fay);
  await eve.phone.stop();
  await fay.phone.signOut();
  await expectOut(fay, null);
  await expect.poll(() => namesIn(host), UNTIL_GIVEN_UP).toBe(2);
  await eve.phone.start();
  await expectOut(eve, null);
  await host.phone.stop();
  await expectOut(dan, '主持人已离线，会议已结束');
});

test('who starts the app anew is back in the meeting, and a host who stays away too long has ended it', async ({
  startPhone,
}) => {
  const [hal, gus] = await join(startPhone, 'hal', 'gus');
  const { group, meetingId } = await meet(hal, gus);
  for (const { phone } of [gus, hal]) {
    await phone.stop();
    await phone.start();
    await expect.poll(phone.invitedTo, SLOW).toBe(meetingId);
    expect(await phone.joinMeeting()).toBe(true);
    const members = [{ reconnecting: false }, { reconnecting: false }];
    for (const person of [gus, hal]) {
      await expect.poll(person.phone.meeting, SLOW).toMatchObject({ conn: 'connected', members });
    }
  }
  // The host has restarted the app, and still has the rights of a host.
  expect(await hal.phone.muteInMeeting(gus.did)).toEqual({ ok: true });

  await hal.phone.stop();
  await expectOut(gus, '主持人已离线，会议已结束');
  const records = async ({ phone }: Person) =>
    (await phone.talk(group)).flatMap(({ meeting }) => meeting?.kind ?? []);
  expect(await records(gus)).toEqual(['started']);
  await hal.phone.start();
  for (const person of [gus, hal]) {
    await expect.poll(() => records(person), SLOW).toEqual(['started', 'ended']);
  }
});
