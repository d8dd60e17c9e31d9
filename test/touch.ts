import { cdp, type Locator } from 'vitest/browser';

/**
 * Puts a finger on something, as the browser itself would hear of it. The result lifts it again. With
 * a time, in seconds, both happen then, however long a busy machine takes.
 */
export async function touch(target: Locator, time?: number): Promise<() => Promise<void>> {
  const timestamp = time && { timestamp: time };
  await cdp().send('Input.dispatchTouchEvent', {
    type: 'touchStart',
    touchPoints: [centreOf(target)],
    ...timestamp,
  });
  return async () => {
    await cdp().send('Input.dispatchTouchEvent', {
      ...{ type: 'touchEnd', touchPoints: [] },
      ...timestamp,
    });
  };
}

/** Draws a finger sideways over something. */
export async function drag(target: Locator, dx: number): Promise<void> {
  const { x, y } = centreOf(target);
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number }[]) =>
    cdp().send('Input.dispatchTouchEvent', {
      type,
      touchPoints: touchPoints.map((point) => ({ ...point, y })),
    });
  await send('touchStart', { x });
  for (let step = 1; step <= 10; step++) await send('touchMove', { x: x + (dx * step) / 10 });
  await send('touchEnd');
}

/** A press with a mouse, in the same way. */
export async function holdMouse(target: Locator): Promise<() => Promise<void>> {
  // However long a busy machine takes, it is a short press.
  const timestamp = Date.now() / 1000;
  const button = { ...centreOf(target), button: 'left', clickCount: 1, timestamp } as const;
  await cdp().send('Input.dispatchMouseEvent', { type: 'mousePressed', ...button });
  return async () => {
    await cdp().send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...button });
  };
}

function centreOf(target: Locator): { x: number; y: number } {
  const { x, y, width, height } = target.element().getBoundingClientRect();
  // Tests run in a frame, which may be drawn smaller.
  const frame = window.frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth);
  const scale = frame.width / innerWidth;
  return {
    x: frame.x + (x + width / 2) * scale,
    y: frame.y + (y + height / 2) * scale,
  };
}
