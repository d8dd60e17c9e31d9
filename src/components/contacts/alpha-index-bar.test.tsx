import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { AlphaIndexBar } from './alpha-index-bar';

/**
 * Resolves when `onLayout` has been called: in a `setTimeout` after the browser has reported the
 * size.
 */
const measured = (element: Element) =>
  new Promise((resolve) => {
    const observer = new ResizeObserver(() => {
      observer.disconnect();
      setTimeout(resolve);
    });
    observer.observe(element);
  });

test('jumps where the finger is, once for each letter', async () => {
  const onJump = vi.fn();
  const { container } = await render(
    <View style={{ height: 300 }}>
      <AlphaIndexBar
        available={['C', 'A', 'a', 'B']}
        onJump={onJump}
        style={{ bottom: 0, top: 0 }}
      />
    </View>,
  );
  expect(container.textContent).toBe('ABC');

  const bar = container.firstElementChild?.firstElementChild as Element;
  await expect.poll(() => bar.getBoundingClientRect().height).toBe(300);
  await measured(bar);
  const touch = (type: string, y: number) =>
    bar.dispatchEvent(
      new MouseEvent(type, {
        bubbles: true,
        buttons: 1,
        clientX: window.innerWidth - 5,
        clientY: y,
      }),
    );
  touch('mousedown', 150);
  for (const y of [151, 170, 299]) touch('mousemove', y);
  expect(onJump.mock.calls).toEqual([['B'], ['C']]);
  await expect.poll(() => container.textContent).toBe('ABCC');
  touch('mouseup', 299);
  await expect.poll(() => container.textContent).toBe('ABC');
});

test('without letters there is no bar', async () => {
  const { container } = await render(<AlphaIndexBar available={['a']} onJump={() => {}} />);
  expect(container.innerHTML).toBe('');
});
