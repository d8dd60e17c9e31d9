import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { createSnapshot } from '@/lib/snapshot';
import { clearCallRefLinks, linkCallRef } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { createBannerCalls } from './banner-calls';
import { createCallAnswers } from './call-answers';
import type { CallNeighbours } from './call-neighbours';

const [ANN, BEN, CAT] = ['a', 'b', 'c'].map((digit) => canonicalDid(digit.repeat(32))) as [
  Did,
  Did,
  Did,
];
const PUSH = 'push of Ben';
/** What the notification of Ben's push says. */
const SAID = { media: 'audio', callerDid: BEN } as const;
const OF_CAT = { media: 'audio', callerDid: CAT } as const;

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  incomingCallHints.activateAccount(null);
  incomingCallHints.activateAccount(ANN);
  clearCallRefLinks();
  const at = Date.now();
  const push = { ref: PUSH, accountDid: ANN, callerDid: BEN, receivedAt: at, eventAt: at };
  incomingCallHints.offer({ ...push, media: 'audio', source: 'test' });
  incomingCallHints.markPresented(PUSH);
});

/** Ann's phone shows a call from Ben, but his invite hasn't arrived yet. */
function setUp() {
  const call = createSnapshot({ meetingId: '', peerDid: NOBODY, mediaType: 'audio' });
  const invited = createSnapshot('');
  const callers = {
    incomingCallerIdentity: (meetingId: string) =>
      [call.get().meetingId, invited.get()].includes(meetingId)
        ? { did: call.get().peerDid || CAT }
        : null,
  };
  const done: string[] = [];
  const note = (what: string) => async () => void done.push(what);
  const neighbours = {
    callers,
    calls: {
      currentCallState: call.get,
      callActions: {
        accept: (meetingId: string) => void done.push(`accept ${meetingId}`),
        reject: async (meetingId: string) => void done.push(`reject ${meetingId}`),
      },
    },
    meetings: {
      meetingInviteForAction: () =>
        invited.get() ? { invite: { meetingId: invited.get(), mediaType: 'audio' } } : null,
    },
    invites: { markPendingInviteAutoJoin: () => void done.push(`join ${invited.get()}`) },
    presenter: { dismiss: async (id: string) => void done.push(`dismiss ${id}`) },
    foreground: { stopRing: note('quiet'), end: note('end') },
    bannerCalls: createBannerCalls(callers),
  };
  const answers = createCallAnswers(neighbours as unknown as CallNeighbours);
  return {
    ...answers,
    done,
    invite: invited.set,
    ring(peerDid: Did, meetingId: string, mediaType = 'audio') {
      call.set({ meetingId, peerDid, mediaType });
      return answers.redeemAnswer(meetingId);
    },
  };
}

test.each(['accept', 'reject'] as const)(
  '"%s" for a call that is still on its way waits for it, whoever else rings first',
  async (answer) => {
    const { handleCallNotificationAction, ring, done } = setUp();
    await handleCallNotificationAction(answer, PUSH, SAID);
    expect(done).toEqual([`dismiss ${PUSH}`, 'quiet']);
    expect(ring(CAT, 'call of Cat')).toBe(false);
    linkCallRef(PUSH, 'call of Ben');
    expect(ring(BEN, 'call of Ben')).toBe(true);
    expect(done.slice(2)).toEqual([`${answer} call of Ben`, `dismiss ${PUSH}`]);
    expect(ring(BEN, 'call of Ben')).toBe(false);
  },
);

test('an answer never goes to somebody else who rings already', async () => {
  const { handleCallNotificationAction, ring, done } = setUp();
  ring(CAT, 'call of Cat');
  await handleCallNotificationAction('accept', PUSH, SAID);
  expect(done).toEqual([`dismiss ${PUSH}`]);
  await handleCallNotificationAction('accept', 'call of Cat', OF_CAT);
  expect(done.at(-1)).toBe('accept call of Cat');
});

test('nobody is answered when the call ends at that moment', async () => {
  const { handleCallNotificationAction, ring, invite, done } = setUp();
  ring(CAT, 'call of Cat');
  invite('meeting');
  const answered = handleCallNotificationAction('accept', 'call of Cat', OF_CAT);
  ring(NOBODY, '');
  await answered;
  expect(done).toEqual(['dismiss call of Cat', 'quiet', 'end']);
  await handleCallNotificationAction('accept', 'meeting', OF_CAT);
  expect(done).toContain('join meeting');
});

test.each([
  [59_000, true],
  [60_000, false],
])('after %d ms an answer still counts: %s', async (ageMs, counts) => {
  const { handleCallNotificationAction, ring } = setUp();
  linkCallRef(PUSH, 'call of Ben');
  vi.useFakeTimers();
  await handleCallNotificationAction('accept', PUSH, SAID);
  vi.advanceTimersByTime(ageMs);
  expect(ring(BEN, 'call of Ben')).toBe(counts);
  vi.useRealTimers();
});
