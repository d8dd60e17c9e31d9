import { cdp, type Locator } from 'vitest/browser';

/**
 * Puts a finger on an element, as a real event of the browser. Call the result to lift it. If a
 * time is given, in seconds, both events are dated to it, so that the touch counts as short even on
 * a busy machine.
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

/** Moves a finger sideways over an element. */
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

/** Presses an element with the mouse, as a real browser event. Call the result to release it. */
export async function holdMouse(target: Locator): Promise<() => Promise<void>> {
  // Pressing and releasing get the same time, so that the press counts as short even on a busy
  // machine.
  const timestamp = Date.now() / 1000;
  const button = { ...centreOf(target), button: 'left', clickCount: 1, timestamp } as const;
  await cdp().send('Input.dispatchMouseEvent', { type: 'mousePressed', ...button });
  return async () => {
    await cdp().send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...button });
  };
}

function centreOf(target: Locator): { x: number; y: number } {
  const { x, y, width, height } = target.element().getBoundingClientRect();
  // Tests run in a frame, which may be drawn at a smaller scale.
  const frame = window.frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth);
  const scale = frame.width / innerWidth;
  return {
    x: frame.x + (x + width / 2) * scale,
    y: frame.y + (y + height / 2) * scale,
  };
}
