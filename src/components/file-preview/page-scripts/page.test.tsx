import { expect, test, vi } from 'vitest';
import { zoomCommand } from '@/components/file-preview/pages/page-commands';

test('whoever enlarges a document goes on reading at the same place', async () => {
  const lines = '<p>Line</p>'.repeat(200);
  document.body.innerHTML = `<div id="root">${lines}<p id="here">Here</p>${lines}</div>`;
  vi.stubGlobal('ReactNativeWebView', { postMessage: () => {} });
  await import('./page');
  const here = document.getElementById('here') as HTMLElement;
  here.scrollIntoView();
  for (const percent of [150, 50, 100]) {
    const script = document.createElement('script');
    script.textContent = zoomCommand(percent);
    document.body.append(script);
    expect(document.getElementById('root')?.style.zoom).toBe(String(percent / 100));
    expect(Math.abs(here.getBoundingClientRect().top)).toBeLessThan(20);
  }
});
