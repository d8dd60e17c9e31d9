import { beforeEach, expect, test, vi } from 'vitest';
import { NOBODY } from '@/lib/received-values';
import type { SystemCallEntry } from '@/platform/calls/system-call-ui';
import type { CallViewSources } from '@/services/call/view/local-call-view';
import { didNamed } from '../../../../test/did-named';
import { createIncomingOwnership } from './incoming-ownership';
import { wireSystemCallUi } from './system-call-wiring';

const RINGING: SystemCallEntry = { ref: 'a', dir: 'in', answered: false };
const ANSWERED: SystemCallEntry = { ref: 'a', dir: 'in', answered: true };

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

interface Phone {
  calls?: SystemCallEntry[];
  isActive?: boolean;
  /**
   * Whether the user wants notifications for calls. They do if this is missing. If it is set to
   * undefined, the setting can't be read.
   */
  wants?: boolean;
  isRegistered?: boolean;
  hasSecond?: boolean;
}

test.each<[string, Phone, boolean]>([
  ['in the background the system does', { isActive: false }, true],
  ['in front the app does', {}, false],
  ['the system goes on with what it has', { calls: [RINGING], wants: false }, true],
  ["who wants no calls isn't disturbed", { isActive: false, wants: false }, false],
  ['without pushes for calls the app does', { isActive: false, isRegistered: false }, false],
  ["who can't be asked wants calls", { isActive: false, wants: undefined }, true],
  ['a second call rings where the first one is', { calls: [ANSWERED], hasSecond: true }, true],
  ['without a second call there is none to ring', { calls: [ANSWERED] }, false],
])('who shows an incoming call: %s', async (_, phone, owns) => {
  const { calls = [], isActive = true, wants, isRegistered = true, hasSecond } = phone;
  const ts = Date.now();
  const second = { meetingId: 'b', mediaType: 'audio', ts, ttlMs: 60_000 } as const;
  const sources: CallViewSources = {
    call: {
      ...{ phase: 'connected', meetingId: 'a' },
      ...(hasSecond && { pendingInvite: second }),
    },
    conference: {
      ...{ meetingId: '', hostDid: NOBODY, selfDid: NOBODY, seededFromInvite: false, conn: 'idle' },
    },
    invite: null,
    links: () => null,
  };
  const { ownsIncoming, recomputeOwns } = createIncomingOwnership({
    ...{
      native: { calls: () => calls },
      appActive: () => isActive,
      currentIdentity: () => didNamed('me'),
    },
    readViewSources: () => sources,
    async wantsCalls() {
      if ('wants' in phone && wants === undefined) throw new Error('unreadable');
      return wants ?? true;
    },
    registeredWithVoip: async () => isRegistered,
  });
  await recomputeOwns();
  expect(ownsIncoming()).toBe(owns);
});

test('a system call screen is told of the calls that the app has', async () => {
  const onAction = vi.fn(() => () => {});
  const native = {
    ...{ calls: () => [], setCallWaitingEnabled: vi.fn(), setMergeIntoRinging() {}, onAction },
  };
  const push = {
    ...{ currentIdentity: () => null, wantsCalls: async () => true, callerName: () => '' },
    ...{ registeredWithVoip: async () => true, bannerAction: async () => {} },
    subscribe: () => () => {},
  };
  wireSystemCallUi(push);
  expect(onAction).not.toHaveBeenCalled();
  wireSystemCallUi(push, native as unknown as Parameters<typeof wireSystemCallUi>[1]);
  const [[act]] = onAction.mock.calls as unknown as [[(action: object) => void]];
  const muteResult = vi.fn();
  Object.assign(native, { muteResult });
  // No call is connected, so there is no microphone to mute.
  act({ action: 'mute', id: 'a', muted: true });
  expect(muteResult).toHaveBeenCalledWith('a', false, undefined);
});
