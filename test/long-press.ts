import type { Locator } from 'vitest/browser';

/**
 * Presses the mouse for this long, measured by the page's own timers. A click with a delay uses
 * another process's clock, and a busy page would see it end before its timer for long presses.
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
