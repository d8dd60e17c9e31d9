import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { useDeadlineClock } from './use-deadline-clock';

const Mute = ({ end = 0 }) => (useDeadlineClock([end]) < end ? 'muted' : 'free');

test('a mute that began long after the screen was opened ends on time', async () => {
  vi.useFakeTimers();
  const { container, rerender } = await render(<Mute />);
  await vi.advanceTimersByTimeAsync(60_000);
  await rerender(<Mute end={Date.now() + 1000} />);
  expect(container.textContent).toBe('muted');
  await vi.advanceTimersByTimeAsync(1100);
  await expect.poll(() => container.textContent).toBe('free');
  vi.useRealTimers();
});
