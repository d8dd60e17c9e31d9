import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { type KeyboardEvent, keyboard } from '@/platform/input/keyboard';
import { useKeyboard } from './use-keyboard';

test.each([
  { syncFinalState: false, height: 300 },
  { syncFinalState: true, height: 310 },
])('with $syncFinalState a keyboard that settles at 310 is $height high', async (options) => {
  const listeners = new Map<KeyboardEvent, (height: number) => void>();
  vi.spyOn(keyboard, 'on').mockImplementation((event, listener) => {
    listeners.set(event, listener);
    return () => listeners.delete(event);
  });
  const { act, result, unmount } = await renderHook(() => useKeyboard(options));
  expect(result.current).toEqual({ keyboardHeight: 0, keyboardShown: false });

  await act(() => {
    listeners.get('willShow')?.(300);
    listeners.get('didShow')?.(310);
  });
  expect(result.current).toEqual({ keyboardHeight: options.height, keyboardShown: true });
  await act(() => listeners.get('willHide')?.(0));
  expect(result.current.keyboardShown).toBe(false);

  await unmount();
  expect(listeners.size).toBe(0);
});
