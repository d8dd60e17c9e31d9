import { expect, test, vi } from 'vitest';
import './scroll-bar.web';

/** A chat of 1000 pixels, of which 200 are visible. */
const CHAT = `
  <section style="display: flex; flex-direction: column-reverse; height: 200px; overflow-y: auto;
    scrollbar-width: none">
    <div style="flex: none; height: 1000px"></div>
  </section>`;

test('older messages push the bar away from the mouse, and a search takes it away with its list', async () => {
  // Browsers capture only real pointers.
  vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue();
  vi.spyOn(Element.prototype, 'hasPointerCapture').mockReturnValue(true);
  document.body.innerHTML = CHAT;
  const list = document.querySelector('section') as HTMLElement;
  const point = (type: string, target: Element, clientY: number) =>
    target.dispatchEvent(new PointerEvent(type, { bubbles: true, clientY }));
  point('pointerover', list, 100);
  const bar = document.querySelector('.scroll-bar') as HTMLElement;
  point('pointerdown', bar, 190);
  point('pointermove', bar, -50);
  expect(list.scrollTop).toBe(-800);

  (list.firstElementChild as HTMLElement).style.height = '2000px';
  // Nobody holds a mouse quite still.
  point('pointermove', bar, -49);
  point('pointermove', bar, -50);
  expect(list.scrollTop).toBe(-800);

  await expect.poll(() => bar.style.visibility).toBe('visible');
  list.remove();
  await expect.poll(() => bar.style.visibility).toBe('hidden');
});
