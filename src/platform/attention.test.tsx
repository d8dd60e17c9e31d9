import { expect, test, vi } from 'vitest';
import { attention } from './attention';

test('whoever works in another window is away, also while they could see the page', () => {
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  const isBack = vi.fn();
  const end = attention.onReturn(isBack);
  // Browsers send this event when another window no longer covers this one.
  document.dispatchEvent(new Event('visibilitychange'));
  expect([attention.isHere(), isBack.mock.calls.length]).toEqual([false, 0]);

  hasFocus.mockReturnValue(true);
  dispatchEvent(new Event('focus'));
  expect([attention.isHere(), isBack.mock.calls.length]).toEqual([true, 1]);
  end();
  dispatchEvent(new Event('focus'));
  expect(isBack).toHaveBeenCalledOnce();
});
