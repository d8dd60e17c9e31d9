import type { Locator } from 'vitest/browser';

/**
 * Holds the mouse on something for so long, by the page's own timers. A click with a delay goes by
 * another process's clock, and a busy page hears of its end before the timer of the long press.
 */
export async function longPress(target: Locator, ms: number): Promise<void> {
  await target.hover();
  const element = target.element();
  const { x, y, width, height } = element.getBoundingClientRect();
  const middle = { clientX: x + width / 2, clientY: y + height / 2 };
  const mouse = (type: string, buttons: number) =>
    element.dispatchEvent(
      new MouseEvent(type, { ...middle, bubbles: true, cancelable: true, buttons }),
    );
  mouse('mousedown', 1);
  await new Promise((resolve) => setTimeout(resolve, ms));
  mouse('mouseup', 0);
  mouse('click', 0);
}
