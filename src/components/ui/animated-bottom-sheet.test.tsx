import { createRef } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { AnimatedBottomSheet, type AnimatedBottomSheetHandle } from './animated-bottom-sheet';
import { AppText } from './app-text';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

async function setUp() {
  const sheet = createRef<AnimatedBottomSheetHandle>();
  const onDismissed = vi.fn();
  const page = (visible: boolean) => (
    <AnimatedBottomSheet
      ref={sheet}
      aria-label="设备"
      backdropColor="black"
      onDismissed={onDismissed}
      visible={visible}
    >
      <AppText>内容</AppText>
    </AnimatedBottomSheet>
  );
  const { getByTestId, rerender } = await render(page(true));
  return {
    dismiss: () => sheet.current?.dismiss(),
    onDismissed,
    show: (visible: boolean) => rerender(page(visible)),
    async opacityAfter(ms: number) {
      await vi.advanceTimersByTimeAsync(ms);
      const backdrop = getByTestId('animated-bottom-sheet-backdrop').element() as HTMLElement;
      return Number(backdrop.style.opacity);
    },
  };
}

test('slides in, and out once when it is dismissed twice', async () => {
  const { dismiss, onDismissed, opacityAfter } = await setUp();
  expect(await opacityAfter(350)).toBe(1);
  dismiss();
  dismiss();
  expect(await opacityAfter(100)).toBeLessThan(1);
  expect(onDismissed).not.toHaveBeenCalled();
  expect(await opacityAfter(1000)).toBe(0);
  expect(onDismissed).toHaveBeenCalledOnce();
});

test('hidden while it slides out, it does not report a dismissal and can open again', async () => {
  const { dismiss, onDismissed, opacityAfter, show } = await setUp();
  await opacityAfter(350);
  dismiss();
  await opacityAfter(100);
  await show(false);
  await show(true);
  expect(await opacityAfter(900)).toBe(1);
  expect(onDismissed).not.toHaveBeenCalled();
});
