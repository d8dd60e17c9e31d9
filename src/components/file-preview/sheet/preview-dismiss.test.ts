import { expect, test, vi } from 'vitest';
import { createPreviewDismiss } from './preview-dismiss';

function setUp(isKeyboardShown: boolean) {
  vi.useFakeTimers();
  const listeners = new Set<(height: number) => void>();
  const onComplete = vi.fn();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const dismiss = createPreviewDismiss(onComplete, isKeyboardShown, {
    isVisible: () => false,
    on(_event, listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
  const hideKeyboard = () => {
    for (const listener of listeners) listener(0);
  };
  return { dismiss, hideKeyboard, listeners, onComplete, warn };
}

test('without a keyboard the preview goes with its panel', () => {
  const { dismiss, onComplete } = setUp(false);
  dismiss.panelHidden();
  dismiss.panelHidden();
  expect(onComplete).toHaveBeenCalledOnce();
});

test.each([
  ['panel, then keyboard', ['panelHidden', 'hideKeyboard']],
  ['keyboard, then panel', ['hideKeyboard', 'panelHidden']],
])('waits for both: %s', (_, [first, second]) => {
  const { dismiss, hideKeyboard, listeners, onComplete } = setUp(true);
  const steps = { hideKeyboard, panelHidden: dismiss.panelHidden };
  steps[first as keyof typeof steps]();
  expect(onComplete).not.toHaveBeenCalled();
  steps[second as keyof typeof steps]();
  vi.advanceTimersByTime(5000);
  expect(onComplete).toHaveBeenCalledOnce();
  expect(listeners.size).toBe(0);
});

test('a silent keyboard holds nobody for more than a second', () => {
  const { dismiss, onComplete, warn } = setUp(true);
  dismiss.panelHidden();
  vi.advanceTimersByTime(999);
  expect(onComplete).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(onComplete).toHaveBeenCalledOnce();
  expect(warn).toHaveBeenCalledOnce();
});

test('nothing completes once it was taken away', () => {
  const { dismiss, onComplete } = setUp(true);
  dismiss.dispose();
  dismiss.panelHidden();
  vi.advanceTimersByTime(5000);
  expect(onComplete).not.toHaveBeenCalled();
});
