import { beforeEach, expect, test, vi } from 'vitest';
import { NOBODY } from '@/lib/received-values';
import type {
  SystemCallAction,
  SystemCallEntry,
  SystemCallUi,
} from '@/platform/calls/system-call-ui';
import type { IncomingCallHint } from '@/services/call/signals/incoming-call-hints';
import type { CallViewSources } from '@/services/call/view/local-call-view';
import type { SystemCallOptions } from './system-call-options';
import { createSystemCallReconciler } from './system-call-reconciler';

const IDLE: CallViewSources = {
  call: { phase: 'idle' },
  conference: {
    ...{ meetingId: '', hostDid: NOBODY, selfDid: NOBODY, seededFromInvite: false, conn: 'idle' },
  },
  invite: null,
  links: () => null,
};
const NOTHING = { ownsIncoming: false, answeredPending: false, waitingOnSystem: false };

type Call = CallViewSources['call'];

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

/** A system call screen played by the test. It records what the app reports to it. */
function createSystemUi(takes = true) {
  const list: SystemCallEntry[] = [];
  const find = (name: string) => list.find(({ ref, linked }) => ref === name || linked === name);
  let handler = (_action: SystemCallAction): void => {};
  const add = async (entry: SystemCallEntry) => {
    if (takes) list.push(entry);
    return takes;
  };
  const ui = {
    calls: () => list,
    setCallWaitingEnabled: vi.fn(),
    setMergeIntoRinging: vi.fn(),
    onAction: (next: typeof handler) => {
      handler = next;
      return () => {};
    },
    reportIncoming: vi.fn((ref: string) => add({ ref, dir: 'in', answered: false })),
    startOutgoing: vi.fn((ref: string) => add({ ref, dir: 'out', answered: true })),
    link: vi.fn((name: string, linked: string) => void Object.assign(find(name) ?? {}, { linked })),
    ...{ update: vi.fn(), confirm: vi.fn(), reportOutgoingConnected: vi.fn() },
    end: vi.fn((name: string) => {
      const entry = find(name);
      if (entry) list.splice(list.indexOf(entry), 1);
    }),
    ...{ muteResult: vi.fn(), finishAction: vi.fn() },
  } satisfies SystemCallUi;
  return { ...ui, act: (action: SystemCallAction) => handler(action), list };
}

function setUp({ takes = true, owns = true }: { takes?: boolean; owns?: boolean } = {}) {
  const native = createSystemUi(takes);
  const state = { sources: IDLE, hints: [] as IncomingCallHint[], owns, isActive: true };
  const app = {
    ...{ accept: vi.fn(), reject: vi.fn(async () => {}), hangup: vi.fn(async () => {}) },
    ...{ bannerAction: vi.fn(async () => {}), onAppRinging: vi.fn() },
    setMic: vi.fn(async () => true),
    readyForCall: vi.fn(async () => {}),
  };
  const listeners = new Set<() => void>();
  const options: SystemCallOptions = {
    ...{ ...app, native, centralized: true },
    sources: () => state.sources,
    hints: () => state.hints,
    callRefLinks: () => new Map(),
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    owns: () => state.owns,
    ...{ held: () => false, terminated: () => false, rejectedByUser: () => false },
    ...{ conferenceAnsweredElsewhere: () => false, lastResult: () => null },
    ...{ nameFor: () => 'Ben', appActive: () => state.isActive },
    ...{ acceptSecond() {}, rejectSecond() {}, markAutoJoin() {}, clearInvite() {} },
    ...{ leaveConference() {}, micOn: () => true, conferenceMic: () => null },
    setConferenceMic: async () => true,
  };
  const reconciler = createSystemCallReconciler({ resolveSystemCallUi: () => native });
  const runner = reconciler.bindSystemCallReconciler(options);
  if (!runner) throw new Error('nothing is bound');
  return {
    ...{ ...reconciler, ...app, native, state, runner, options, listeners },
    /** Changes the 1:1 call in the call store. */
    async call(call: Partial<Call>): Promise<void> {
      state.sources = { ...IDLE, call: { meetingId: 'a', mediaType: 'audio', ...call } as Call };
      await change();
    },
    change,
  };
  async function change(): Promise<void> {
    for (const listener of listeners) listener();
    await new Promise((resolve) => setTimeout(resolve));
  }
}

test('without a system screen nothing is bound, and the app rings', () => {
  const reconciler = createSystemCallReconciler({ resolveSystemCallUi: () => null });
  const { options } = setUp();
  expect(reconciler.systemCallUiState()).toEqual(NOTHING);
  expect(reconciler.bindSystemCallReconciler({ ...options, native: null })).toBeNull();
  expect(reconciler.systemCallUiState()).toEqual(NOTHING);
});

test('an incoming call rings on the system screen, is answered there, and ends', async () => {
  const { native, call, accept, systemCallUiState } = setUp();
  await call({ phase: 'ringing' });
  expect(native.reportIncoming).toHaveBeenCalledExactlyOnceWith('a', false, 'Ben');
  expect(systemCallUiState()).toEqual({ ...NOTHING, ownsIncoming: true });

  const [entry] = native.list;
  if (!entry) throw new Error('nothing rings');
  entry.answered = true;
  native.act({ action: 'accept', id: 'a' });
  expect(accept).toHaveBeenCalledExactlyOnceWith('a');
  await call({ phase: 'ringing', accepting: 'banner' });
  expect(systemCallUiState().answeredPending).toBe(true);
  await call({ phase: 'connected' });
  await call({ phase: 'connected' });
  expect(native.confirm).toHaveBeenCalledExactlyOnceWith('a');
  expect(systemCallUiState().answeredPending).toBe(false);

  await call({ phase: 'idle' });
  expect(native.list).toEqual([]);
});

test('a call that the system refuses rings in the app', async () => {
  const { native, call, onAppRinging, systemCallUiState } = setUp({ takes: false });
  await call({ phase: 'ringing' });
  await call({ phase: 'ringing' });
  expect(native.reportIncoming).toHaveBeenCalledOnce();
  expect(onAppRinging).toHaveBeenCalledExactlyOnceWith('a');
  expect(systemCallUiState()).toEqual(NOTHING);
});

test.each([true, false])('who calls learns whether the system took the call: %s', async (takes) => {
  const { native, call, runner } = setUp({ takes });
  await call({ phase: 'calling', isCaller: true });
  expect(await runner.outgoingReady('a')).toBe(takes);
  await call({ phase: 'connected', isCaller: true });
  expect(native.reportOutgoingConnected).toHaveBeenCalledTimes(takes ? 1 : 0);
});

test('a call that was declined on the system screen does not start to ring in the app', async () => {
  const { native, call, reject, onAppRinging, change, state, systemCallUiState } = setUp();
  await call({ phase: 'ringing' });
  native.list.splice(0);
  state.owns = false;
  reject.mockRejectedValueOnce(new Error('offline'));
  native.act({ action: 'end', id: 'a', requestId: 'r' });
  await change();
  expect(reject).toHaveBeenCalledWith('a');
  expect(native.finishAction).toHaveBeenCalledExactlyOnceWith('r');
  expect([systemCallUiState().ownsIncoming, onAppRinging.mock.calls]).toEqual([true, []]);
  expect(native.reportIncoming).toHaveBeenCalledOnce();
});

test('a video call that is answered on the locked phone waits until it is open', async () => {
  const { native, state, call, accept, change } = setUp();
  state.isActive = false;
  await call({ phase: 'ringing', mediaType: 'video' });
  native.act({ action: 'accept', id: 'a' });
  await change();
  expect(accept).not.toHaveBeenCalled();
  state.isActive = true;
  await change();
  expect(accept).toHaveBeenCalledExactlyOnceWith('a');
});

test('the microphone follows the system screen, which hears whether it did', async () => {
  const { native, call, setMic, change } = setUp();
  await call({ phase: 'connected' });
  setMic.mockRejectedValueOnce(new Error('no microphone'));
  native.act({ action: 'mute', id: 'a', muted: true, requestId: 'r' });
  await change();
  expect(native.muteResult).toHaveBeenCalledExactlyOnceWith('a', false, 'r');
});

test('after the end of the binding nothing reaches the app any more', async () => {
  const { native, call, runner, accept, listeners, currentSystemCallReconciler } = setUp();
  await call({ phase: 'ringing' });
  runner.unbind();
  native.act({ action: 'accept', id: 'a' });
  expect(accept).not.toHaveBeenCalled();
  expect([listeners.size, currentSystemCallReconciler()]).toEqual([0, null]);
});
