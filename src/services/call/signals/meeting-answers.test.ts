import { expect, test, vi } from 'vitest';
import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { didNamed } from '../../../../test/did-named';
import { createMeetingAnswers } from './meeting-answers';

const DID = canonicalDid('ab'.repeat(16));
const [OWN, FIRST, SECOND] = ['00', 'aa', 'bb'].map((byte) => byte.repeat(16)) as [
  string,
  string,
  string,
];
const NOW = 1_700_000_000_000;
const answer = (deviceId: string, ts = NOW) => ({ meetingId: 'm', deviceId, ts });

function setUp() {
  const answers = createMeetingAnswers();
  answers.bindMeetingAnswers(DID, OWN);
  const entries = new Map<string, unknown>();
  const kv = {
    get: async (key: string) => entries.get(key) ?? null,
    set: vi.fn(async (key: string, value: unknown) => void entries.set(key, value)),
  };
  return { ...answers, kv, entries };
}

test.each([
  ['the earliest', [answer(FIRST, NOW), answer(SECOND, NOW - 1)], SECOND],
  ['the earliest', [answer(SECOND, NOW - 1), answer(FIRST, NOW)], SECOND],
  ['of two at once the same one everywhere', [answer(SECOND), answer(FIRST)], FIRST],
  ['none from the future', [answer(FIRST, NOW + 5001)], undefined],
  ['none from long ago', [answer(FIRST, NOW - 60_001)], undefined],
  ['none from what is no device', [answer(FIRST.toUpperCase()), answer('aa')], undefined],
])('counts one answer: %s', (_name, given, deviceId) => {
  const { rememberMeetingAnswer, meetingAnswer } = setUp();
  for (const one of given) rememberMeetingAnswer(one, NOW);
  expect(meetingAnswer('m', 0, NOW)?.deviceId).toBe(deviceId);
});

test('another device has answered, since the invite and lately', () => {
  const { answeredOnOtherDevice, ...answers } = setUp();
  answers.rememberMeetingAnswer(answer(OWN), NOW);
  expect(answeredOnOtherDevice('m', NOW, NOW)).toBe(false);
  answers.rememberMeetingAnswer(answer(FIRST, NOW - 1), NOW);
  expect(answeredOnOtherDevice('m', NOW - 1, NOW)).toBe(true);
  expect(answeredOnOtherDevice('m', NOW, NOW)).toBe(false);
  expect(answeredOnOtherDevice('m', 0, NOW + 60_000)).toBe(false);

  answers.forgetMeetingAnswerBefore('m', NOW - 1);
  expect(answeredOnOtherDevice('m', 0, NOW)).toBe(true);
  answers.forgetMeetingAnswerBefore('m', NOW);
  expect(answeredOnOtherDevice('m', 0, NOW)).toBe(false);
});

test('believes only the own devices, each for itself', () => {
  const { rememberAuthenticatedMeetingAnswer, meetingAnswer, bindMeetingAnswers } = setUp();
  const fresh = answer(FIRST, serverTimeNow());
  rememberAuthenticatedMeetingAnswer(fresh, didNamed('other'), FIRST);
  rememberAuthenticatedMeetingAnswer(fresh, DID, SECOND);
  expect(meetingAnswer('m', 0)).toBeNull();
  rememberAuthenticatedMeetingAnswer(fresh, DID, FIRST);
  expect(meetingAnswer('m', 0)).toEqual(fresh);

  bindMeetingAnswers(NOBODY, '');
  rememberAuthenticatedMeetingAnswer(fresh, NOBODY, FIRST);
  expect(meetingAnswer('m', 0)).toBeNull();
});

test('answers outlast a restart, for their identity and device alone', async () => {
  const before = setUp();
  const apiUrl = 'https://sfu.example/sfu/v1';
  const fresh = { ...answer(FIRST, serverTimeNow()), apiUrl };
  await before.restoreMeetingAnswers(before.kv);
  before.rememberMeetingAnswer(fresh);
  await before.flushMeetingAnswers();
  const key = `conference-answers:v1:${OWN}`;
  expect(before.entries.get(key)).toEqual([fresh]);

  const after = setUp();
  before.entries.set(key, [null, 7, { ...fresh, meetingId: '' }, fresh]);
  after.bindMeetingAnswers(DID, SECOND);
  await after.restoreMeetingAnswers(before.kv);
  expect(after.meetingAnswer('m', 0)).toBeNull();
  after.bindMeetingAnswers(DID, OWN);
  const server = after.meetingServer('m');
  const restoring = after.restoreMeetingAnswers(before.kv);
  after.rememberMeetingAnswer({ ...fresh, meetingId: 'meanwhile' });
  expect(await server).toBe(apiUrl);
  await restoring;
  expect(['m', 'meanwhile'].map((id) => after.meetingAnswer(id, 0)?.ts)).toEqual([
    fresh.ts,
    fresh.ts,
  ]);
});

test('the server of a meeting is known for as long as the meeting may last', async () => {
  const { rememberMeetingAnswer, meetingServer, meetingAnswer, ...answers } = setUp();
  await answers.restoreMeetingAnswers(answers.kv);
  const apiUrl = 'https://sfu.example/sfu/v1';
  // A device that was off receives the answer an hour late.
  rememberMeetingAnswer({ ...answer(FIRST), apiUrl }, NOW + 3_600_000);
  expect(await meetingServer('m')).toBe(apiUrl);
  expect(meetingAnswer('m', 0, NOW + 3_600_000)).toBeNull();
  const nextDay = NOW + 25 * 3_600_000;
  rememberMeetingAnswer({ ...answer(SECOND, nextDay), meetingId: 'other' }, nextDay);
  expect(await meetingServer('m')).toBeUndefined();
});

test('a device that has just signed in asks the others once for the servers of their meetings', async () => {
  const { kv, ...answers } = setUp();
  const apiUrl = 'https://sfu.example/sfu/v1';
  const held = { ...answer(FIRST, serverTimeNow()), apiUrl };
  const ask = vi.fn(async () => answers.rememberMeetingAnswer(held));
  ask.mockRejectedValueOnce(new Error('offline'));
  answers.bindMeetingAnswerSender(async () => {}, ask);
  const restart = () => answers.restoreMeetingAnswers(kv, serverTimeNow());
  await restart();
  await expect(answers.meetingServer('m')).rejects.toThrow('offline');
  // The user's other devices couldn't be asked for the servers of their meetings. So this one has
  // to ask again after a restart, even though it has learned one server meanwhile.
  answers.rememberMeetingAnswer({ ...held, meetingId: 'early' });
  await restart();
  const servers = ['m', 'other'].map(answers.meetingServer);
  expect(await Promise.all(servers)).toEqual([apiUrl, undefined]);
  await answers.flushMeetingAnswers();

  await restart();
  expect(await answers.meetingServer('third')).toBeUndefined();
  expect(ask).toHaveBeenCalledTimes(2);
});

test('a device that signed in long ago lets calls ring without asking the others', async () => {
  const { kv, ...answers } = setUp();
  const ask = vi.fn(async () => {});
  answers.bindMeetingAnswerSender(async () => {}, ask);
  for (const signedInAt of [undefined, serverTimeNow() - 25 * 3_600_000]) {
    await answers.restoreMeetingAnswers(kv, signedInAt);
    expect(await answers.meetingServer('m')).toBeUndefined();
  }
  expect(ask).not.toHaveBeenCalled();
});

test('needs a sender to tell the other devices', async () => {
  const { bindMeetingAnswerSender, sendMeetingAnswer } = setUp();
  await expect(sendMeetingAnswer(DID, 'm')).rejects.toThrow('meeting answer sender unavailable');
  bindMeetingAnswerSender(
    async (...sent) => sent,
    async () => {},
  );
  expect(await sendMeetingAnswer(DID, 'm')).toEqual([DID, 'm']);
});
