import { cdp, type Locator } from 'vitest/browser';

/** Puts a finger on something, as the browser itself would hear of it. The result lifts it again. */
export async function touch(target: Locator): Promise<() => Promise<void>> {
  const { x, y, width, height } = target.element().getBoundingClientRect();
  // Tests run in a frame, which may be drawn smaller.
  const frame = window.frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth);
  const scale = frame.width / innerWidth;
  const point = {
    x: frame.x + (x + width / 2) * scale,
    y: frame.y + (y + height / 2) * scale,
  };
  await cdp().send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [point] });
  return async () => {
    await cdp().send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  };
}
