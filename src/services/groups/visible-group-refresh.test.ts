import { expect, test, vi } from 'vitest';
import type { AppState } from '@/platform/app-state';
import { didNamed } from '../../../test/did-named';
import { createVisibleGroupRefresh } from './create-visible-group-refresh';

test('a group is refreshed while it is seen, and no longer once it was left', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  let isMember = true;
  const refreshGroupState = vi.fn(async () => Promise.reject(new Error('offline')));
  const refreshPrivacyGroupState = vi.fn(async () => {});
  const appState: { current: AppState } = { current: 'active' };
  const watch = createVisibleGroupRefresh({
    appState,
    ...{ refreshGroupState, refreshPrivacyGroupState },
    isMyGroupsReady: () => true,
    getMyGroup: () => (isMember ? {} : null),
    reviewLiveTexts: async () => {},
    hydrateAnnouncementSeen: async () => {},
  });

  const stop = watch('aa', false, didNamed('ann'));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refreshGroupState).toHaveBeenCalledTimes(4);
  appState.current = 'background';
  await vi.advanceTimersByTimeAsync(60_000);
  appState.current = 'active';
  isMember = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refreshGroupState).toHaveBeenCalledTimes(4);

  isMember = true;
  stop();
  watch('bb', true, didNamed('ann'))();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refreshGroupState).toHaveBeenCalledTimes(4);
  expect(refreshPrivacyGroupState.mock.calls).toEqual([['bb', didNamed('ann')]]);
  vi.useRealTimers();
});
