import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { canonicalDid } from '@/lib/did';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { MutedRow } from './muted-row';

afterEach(() => void vi.useRealTimers());

test('a page that is open at midnight then says that the mute ends today', async () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 3, 23, 59, 30) });
  const muteUntil = new Date(2026, 4, 4, 9, 5).getTime();
  const member: GroupMember = {
    groupId: 'a'.repeat(32),
    memberRef: canonicalDid('b'.repeat(32)),
    role: 'member',
    joinedEpoch: 0,
    status: 'active',
    muteUntil,
  };
  const { container } = await render(
    <MutedRow member={member} isFirst isBusy={false} onUnmute={() => {}} />,
  );
  expect(container.textContent).toContain('明天 9:05');
  await vi.advanceTimersByTimeAsync(60_000);
  await expect.poll(() => container.textContent).toContain('今天 9:05');
});
