import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { didNamed } from '../../../test/did-named';
import { CallFloatingWindow } from './floating-windows';

const BOUNDS = { width: 402, height: 874, top: 55, bottom: 42 };

test('the window of a call can be moved out of the way, and a press leads back to the call', async () => {
  const onPress = vi.fn();
  const screen = await render(
    <CallFloatingWindow
      did={didNamed('ben')}
      video
      duration="01:05"
      top={390}
      bounds={BOUNDS}
      onPress={onPress}
    />,
  );
  const button = screen.getByRole('button', { name: '返回通话' });
  const place = () => {
    const { left, top } = button.element().getBoundingClientRect();
    return [Math.round(left), Math.round(top)];
  };
  expect(place()).toEqual([307, 390]);

  const [x, y] = [340, 430];
  const mouse = (type: string, dx: number, dy: number) => {
    const at = { clientX: x + dx, clientY: y + dy, buttons: type === 'mouseup' ? 0 : 1 };
    button.element().dispatchEvent(new MouseEvent(type, { ...at, bubbles: true }));
  };
  mouse('mousedown', 0, 0);
  for (const part of [0.1, 0.5, 1]) mouse('mousemove', -200 * part, -200 * part);
  // At the end of a drag, browsers click the element under the mouse. That must not be the button.
  const isUnderMouse = () => button.element().contains(document.elementFromPoint(x - 200, y - 200));
  await expect.poll(isUnderMouse).toBe(false);
  mouse('mouseup', -200, -200);
  await expect.poll(() => place()[0]).toBe(12);
  expect(onPress).not.toHaveBeenCalled();
  await button.click();
  expect(onPress).toHaveBeenCalledOnce();
});
