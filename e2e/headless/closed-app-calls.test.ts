import { expect } from 'vitest';
import { test } from '../kit.ts';
import { expectEnd, expectPhase, SLOW } from './callers.ts';
import { join, type Person } from './person.ts';

const expectShown = ({ phone }: Person, ...texts: string[]) =>
  expect.poll(phone.notificationTexts, SLOW).toEqual(texts);

/** Calls somebody whose app is closed. The system starts it when the push arrives. */
async function callClosedApp(caller: Person, callee: Person): Promise<void> {
  await callee.phone.stop();
  // The app refuses a third call to the same person within a few seconds, so the caller tries again.
  const tryToCall = async () => {
    await caller.phone.call(callee.did);
    return (await caller.phone.ownCall()).phase;
  };
  await expect.poll(tryToCall, SLOW).not.toBe('idle');
  await callee.phone.startHidden();
  await expectShown(callee, '语音通话来电');
}

test('a call rings a closed app, and is answered on its notification', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  await callClosedApp(ann, ben);
  await ben.phone.answerNotification('accept');
  await expectPhase('connected', ann, ben);
  await expectShown(ben);
  await ann.phone.hangUp();
  await expectEnd([ann, ben], 'answered');

  await callClosedApp(ann, ben);
  await ben.phone.answerNotification('reject');
  await expectEnd([ann, ben], 'answered', 'rejected');
  await expectShown(ben);

  // The system may end the app while its notification still shows the call. The buttons must work
  // anyway.
  await callClosedApp(ann, ben);
  await ben.phone.stop();
  await ben.phone.startHidden();
  await ben.phone.answerNotification('reject');
  await expectEnd([ann, ben], 'answered', 'rejected', 'rejected');
});

test('of two who call a closed app, the accepted one is answered', async ({
  network,
  startPhone,
}) => {
  const [amy, bob, eve] = await join(startPhone, 'amy', 'bob', 'eve');
  await amy.phone.setNickname('Amy');
  const nicknames = () => network.state.profiles.list().map(({ nickname }) => nickname);
  await expect.poll(nicknames, SLOW).toContain('Amy');
  await bob.phone.stop();
  let pushes = 0;
  network.overhearPushes(() => {
    pushes += 1;
  });
  for (const [count, { phone }] of [amy, eve].entries()) {
    await phone.call(bob.did);
    await expect.poll(() => pushes, SLOW).toBe(count + 1);
  }
  await bob.phone.startHidden();
  await expect.poll(async () => (await bob.phone.notifications()).titles, SLOW).toContain('Amy');
  // Bob accepts Amy's call before his phone has received the invites. Eve is calling too: her
  // invite may arrive first, and must not be answered.
  await bob.phone.answerNotification('accept', 'Amy');
  await expectPhase('connected', amy, bob);
  await expectPhase('idle', eve);
});

test('when the caller gives up, the call that was missed is notified', async ({
  network,
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'al', 'bo');
  await callClosedApp(ann, ben);
  await expectPhase('ringing', ben);
  await ann.phone.hangUp();
  await expectShown(ben, '语音通话 · 已取消');
  expect(await ben.phone.notifications()).toMatchObject({ badge: 1 });
  await ben.phone.setAppState('active');
  await expectShown(ben);

  // Ann calls twice while Ben's app is closed, and no push has started it yet.
  await ben.phone.stop();
  let pushes = 0;
  network.overhearPushes(() => {
    pushes += 1;
  });
  // Ann's app limits how often she can call the same person, so she tries again until a push goes
  // out.
  const tryToCall = async () => {
    await ann.phone.call(ben.did);
    return pushes;
  };
  for (const count of [1, 2]) {
    await expect.poll(tryToCall, SLOW).toBe(count);
    await ann.phone.hangUp();
    await expectPhase('idle', ann);
  }
  await ben.phone.startHidden();
  await expectShown(ben, '语音通话 · 已取消', '语音通话 · 已取消');
});

test('an invitation to a meeting rings a closed app', async ({ startPhone }) => {
  const [ann, ben] = await join(startPhone, 'ada', 'bea');
  const group = await ann.phone.makeGroup('Walks', [ben.did]);
  const meetingId = await ann.phone.startMeeting(group);
  // The notice about the meeting must be in the chat before the phone stops. Otherwise it would
  // cause a notification of its own.
  await expect.poll(() => ben.phone.talk(group), SLOW).toHaveLength(2);
  await ben.phone.stop();
  expect(await ann.phone.inviteToMeeting(ben.did)).toBe(true);
  await ben.phone.startHidden();
  await expectShown(ben, '语音通话来电');
  await ben.phone.answerNotification('accept');
  await expectShown(ben);
  await expect.poll(ben.phone.invitedTo, SLOW).toBe(meetingId);
  // This phone has no screens. In the app, the page of the meeting would join by itself.
  expect(await ben.phone.joinMeeting()).toBe(true);
  await ben.phone.leaveMeeting();

  expect(await ann.phone.inviteToMeeting(ben.did)).toBe(true);
  await expectShown(ben, '语音通话来电');
  await ben.phone.answerNotification('reject');
  await expectShown(ben);
  await expect.poll(ben.phone.invitedTo, SLOW).toBeUndefined();
});

test('an invitation that rings when the system ends the app can still be answered', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'abe', 'bev');
  await ann.phone.startMeeting(await ann.phone.makeGroup('Walks', [ben.did]));
  const isStored = async () =>
    Object.keys(await ben.phone.kept()).some((name) => name.includes('conference.ringing'));
  async function ringUntilTheAppEnds(): Promise<void> {
    await ben.phone.stop();
    expect(await ann.phone.inviteToMeeting(ben.did)).toBe(true);
    await ben.phone.startHidden();
    await expect.poll(isStored, SLOW).toBe(true);
    await ben.phone.stop();
    await ben.phone.startHidden();
  }

  await ringUntilTheAppEnds();
  await ben.phone.answerNotification('accept');
  await ben.phone.openApp();
  await expect.poll(ben.phone.hasAcceptedInvitation, SLOW).toBe(true);
  expect(await ben.phone.joinMeeting()).toBe(true);
  await expect.poll(isStored, SLOW).toBe(false);
  await ben.phone.leaveMeeting();

  await ringUntilTheAppEnds();
  await ben.phone.answerNotification('reject');
  await expect.poll(() => ben.phone.log().includes('rejected-before-arrival'), SLOW).toBe(true);
  expect([await ben.phone.invitedTo(), await isStored()]).toEqual([undefined, false]);
});

test('a closed app stays silent for strangers when only contacts may call', async ({
  startPhone,
}) => {
  const [eve, tom] = await join(startPhone, 'eva', 'tom');
  expect(await tom.phone.setPrivacy({ whoCanCall: 'contacts' })).toBe(true);
  await eve.phone.startMeeting(await eve.phone.makeGroup('Strangers'));
  await tom.phone.stop();
  // The servers accept this invitation despite Tom's privacy setting, so his phone must refuse it.
  expect(await eve.phone.inviteToMeeting(tom.did, 'direct')).toBe(true);
  await tom.phone.startHidden();
  const shown = new Set<string>();
  const isRefused = async () => {
    for (const text of await tom.phone.notificationTexts()) shown.add(text);
    return tom.phone.log().includes('inviter-may-not-call');
  };
  await expect.poll(isRefused, { ...SLOW, interval: 10 }).toBe(true);
  expect([...shown]).toEqual([]);
});
