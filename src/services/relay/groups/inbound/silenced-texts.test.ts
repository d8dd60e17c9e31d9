import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { PERMANENT_UNTIL } from '@/services/groups/device-store/group-mute-rules';
import { noteMuteAll, noteMutedMembers } from '@/services/groups/device-store/known-mutes';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { createSilencedTexts } from './silenced-texts';

const SELF = canonicalDid('aa'.repeat(16));
const BEN = canonicalDid('b2'.repeat(16));
const NOON = Date.UTC(2030, 0, 1, 12);
const HOUR = 3_600_000;

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: NOON }));
afterEach(() => void vi.useRealTimers());

interface Case {
  who: string;
  all?: boolean;
  isEndless?: boolean;
  isLifted?: boolean;
  /** Whether Ben is muted a second time, which ends later than the first. */
  isMutedAgain?: boolean;
  role?: GroupMember['role'];
  /**
   * `before` and `since`: whether a text is hidden if it was written before or after this phone
   * learned of the mute.
   */
  before: boolean;
  since: boolean;
}

let groups = 0;

/** At noon this phone learns that Ben, or everybody, is muted, usually for two hours. */
async function setUp({ all = false, isLifted, isEndless, isMutedAgain, role = 'member' }: Case) {
  groups += 1;
  const groupId = `${groups}`.padStart(32, '0');
  const until = isEndless ? PERMANENT_UNTIL : NOON + 2 * HOUR;
  const muted = { groupId, memberRef: BEN, role, joinedEpoch: 1, status: 'active' } as const;
  if (all) await noteMuteAll(SELF, groupId, until);
  else await noteMutedMembers(SELF, groupId, [{ ...muted, muteUntil: until }]);
  vi.setSystemTime(NOON + HOUR);
  // When the mutes end, as far as the phone knows after a restart. Asking the store corrects it.
  const now = { all: 0, ben: until };
  const refreshGroupState = vi.fn(async () => {
    now.all = all && !isLifted ? until : 0;
    now.ben = !all && !isLifted ? until : 0;
    if (isMutedAgain) {
      now.ben += HOUR;
      void noteMutedMembers(SELF, groupId, [{ ...muted, muteUntil: now.ben }]);
    }
    return { verdict: 'member' };
  });
  const isSilenced = createSilencedTexts({
    account: { session: () => ({ did: SELF }) },
    groupStore: {
      getGroupMembers: () => [{ ...muted, muteUntil: now.ben }],
      getMuteAllUntil: () => now.all,
    },
    normalGroups: { refreshGroupState },
  } as never);
  const isSilencedAt = (ts: number) => isSilenced({ groupId, senderDid: BEN, role, ts });
  return { isSilencedAt, refreshGroupState };
}

test.each<Case>([
  { who: 'somebody muted', ...{ before: false, since: true } },
  { who: 'a member while all are muted', all: true, ...{ before: false, since: true } },
  { who: 'the owner then', all: true, role: 'owner', ...{ before: false, since: false } },
  { who: 'somebody whose mute was lifted', isLifted: true, ...{ before: false, since: false } },
  { who: 'somebody muted once more', isMutedAgain: true, ...{ before: false, since: false } },
  { who: 'all, who spoke by day', all: true, isEndless: true, ...{ before: false, since: false } },
])('what a store keeps of $who is silenced: %o', async (given) => {
  const { before, since } = given;
  const { isSilencedAt, refreshGroupState } = await setUp(given);
  expect(await isSilencedAt(NOON - 60_000)).toBe(before);
  expect(refreshGroupState).not.toHaveBeenCalled();
  expect(await isSilencedAt(NOON + 60_000)).toBe(since);
  expect(await isSilencedAt(NOON + 120_000)).toBe(since);
  expect(refreshGroupState.mock.calls.length).toBeLessThan(2);
});
