import { expect, test, vi } from 'vitest';
import './page-height.web';

test('what a keyboard covers is no part of the page', async () => {
  const html = await (await fetch('/index.html')).text();
  const { head } = new DOMParser().parseFromString(html, 'text/html');
  document.head.append(...head.querySelectorAll('style'));
  document.body.innerHTML = '<main id="root"></main><div></div>';
  const view = window.visualViewport as VisualViewport;
  const heights = () => Array.from(document.body.children, ({ clientHeight }) => clientHeight);
  const whole = heights();

  const height = vi.spyOn(view, 'height', 'get').mockReturnValue(200);
  view.dispatchEvent(new Event('resize'));
  expect(heights()).toEqual([200, 200]);

  height.mockRestore();
  view.dispatchEvent(new Event('resize'));
  expect(heights()).toEqual(whole);
});
