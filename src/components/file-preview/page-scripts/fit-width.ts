import { addStyles, root } from './page';

/** Draws the pages as sheets of paper, and scales down those that are wider than the screen. */
export function fitToWidth(pages: HTMLElement[]): void {
  const { paddingLeft, paddingRight } = getComputedStyle(root);
  const available =
    root.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  // All sizes are read before anything changes. Otherwise the browser would lay out the document
  // again for each page.
  const sizes = pages.map(({ offsetWidth, offsetHeight }) => [offsetWidth, offsetHeight] as const);
  pages.forEach((page, index) => {
    const [width, height] = sizes[index] ?? [0, 0];
    if (width <= available) {
      page.classList.add('sheet');
      return;
    }
    const scale = available / width;
    const holder = document.createElement('div');
    holder.className = 'sheet';
    holder.style.width = `${available}px`;
    holder.style.height = `${height * scale}px`;
    page.replaceWith(holder);
    holder.append(page);
    Object.assign(page.style, { margin: 0, transform: `scale(${scale})`, transformOrigin: '0 0' });
  });
}

addStyles(`
  .sheet {
    background: #fff; box-shadow: 0 1px 4px rgba(0, 0, 0, .12); margin: 0 auto 12px; overflow: hidden;
  }
`);
