import { afterEach, expect, test, vi } from 'vitest';
import { showCallNotice } from '@/services/call/device-store/call-notice';
import { tellIfDiskFull } from './disk-full';

vi.mock('@/services/call/device-store/call-notice', () => ({ showCallNotice: vi.fn() }));

afterEach(() => void vi.useRealTimers());

test('whoever writes on a full disk hears of it, but not for each message', () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const timesTold = (text: string) => {
    tellIfDiskFull(new Error(text));
    return vi.mocked(showCallNotice).mock.calls.length;
  };
  expect(timesTold('UNIQUE constraint failed: message.id')).toBe(0);
  expect(timesTold('database or disk is full')).toBe(1);
  expect(timesTold('database or disk is full')).toBe(1);
  vi.advanceTimersByTime(10_000);
  expect(timesTold('disk I/O error')).toBe(2);
});
