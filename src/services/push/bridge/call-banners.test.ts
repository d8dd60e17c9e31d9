import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createSnapshot } from '@/lib/snapshot';
import { pause } from '@/lib/wait';
import { clearCallRefLinks, linkCallRef } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { createBannerCalls } from './banner-calls';
import { createCallAnswers } from './call-answers';
import { createCallBanners } from './call-banners';
import type { CallNeighbours } from './call-neighbours';

const [ANN, BEN] = [canonicalDid('a'.repeat(32)), canonicalDid('b'.repeat(32))] as const;
const CALL = 'meeting of the call';
const PUSH = 'push';

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  incomingCallHints.activateAccount(null);
  incomingCallHints.activateAccount(ANN);
  clearCallRefLinks();
});

/** Ann's phone with the app in the background. */
function setUp() {
  const phase = createSnapshot('idle');
  const appState = createSnapshot('background');
  const shown = new Set<string>();
  const everShown: string[] = [];
  const nothing = async () => {};
  const neighbours = {
    appState: {
      get current() {
        return appState.get();
      },
      subscribe: appState.subscribe,
    },
    calls: {
      currentCallState: () => ({
        phase: phase.get(),
        meetingId: phase.get() === 'idle' ? '' : CALL,
        mediaType: 'audio',
      }),
      subscribeCallState: phase.subscribe,
      // Accepting takes a moment, because the phone may first ask for the microphone.
      callActions: { accept: () => setTimeout(phase.set, 10, 'connecting') },
    },
    invites: { subscribePendingInvite: () => () => {} },
    meetings: { meetingRingingNow: () => false, meetingInviteForAction: () => null },
    callers: {
      incomingCallerIdentity: () => ({ did: BEN }),
      lookUpIdentity: async () => ({ did: BEN }),
    },
    foreground: { begin: nothing, end: nothing, stopRing: nothing },
    choices: { wants: async () => true, labelFor: async () => ({ title: 'Ben', body: '' }) },
    presenter: {
      async presentCall(id: string) {
        shown.add(id);
        everShown.push(id);
      },
      dismiss: async (id: string) => void shown.delete(id),
    },
    bannerCalls: createBannerCalls({ incomingCallerIdentity: () => null }),
    callView: () => ({ calls: [], live: null }),
  } as unknown as CallNeighbours;
  const answers = createCallAnswers(neighbours);
  createCallBanners(neighbours, answers, { awaitedRefs: () => [PUSH] }).bindCallBannerFallback();
  return { answers, shown, everShown, setPhase: phase.set, setAppState: appState.set };
}

test('a call that rings is shown until its screen is, or it is over', async () => {
  const { shown, setPhase, setAppState } = setUp();
  setPhase('ringing');
  await vi.waitFor(() => expect([...shown]).toEqual([CALL]));
  setAppState('active');
  await vi.waitFor(() => expect(shown.size).toBe(0));
  setAppState('background');
  await vi.waitFor(() => expect(shown.size).toBe(1));
  setPhase('idle');
  await vi.waitFor(() => expect(shown.size).toBe(0));
});

test('what is accepted on the notification of a push never shows again', async () => {
  const { answers, shown, everShown, setPhase } = setUp();
  const at = Date.now();
  const push = { ref: PUSH, accountDid: ANN, receivedAt: at, eventAt: at };
  incomingCallHints.offer({ ...push, media: 'audio', source: 'test' });
  incomingCallHints.markPresented(PUSH);
  linkCallRef(PUSH, CALL);
  setPhase('ringing');
  await vi.waitFor(() => expect([...shown]).toEqual([PUSH]));
  await answers.handleCallNotificationAction('accept', PUSH, { media: 'audio' });
  await pause(20);
  expect(shown.size).toBe(0);
  expect(everShown).toEqual([PUSH]);
});
