import { defaultOptions, renderAsync } from 'docx-preview';
import { createElementLimit } from './element-limit';
import { fitToWidth } from './fit-width';
import { disarmLinks, officeDocument } from './office';
import { post, root } from './page';
import './search';

// Word's bullets are private characters of the fonts Symbol and Wingdings, which phones don't have.
const SYMBOL_BULLET = /[\uf020-\uf0ff]/g;

async function show(): Promise<void> {
  const count = createElementLimit();
  await renderAsync(await officeDocument(), root, root, {
    inWrapper: false,
    useBase64URL: true,
    // These parts contain HTML from the sender, which would be put into a frame unchanged.
    renderAltChunks: false,
    h(element) {
      count(1);
      return defaultOptions.h(element);
    },
  });
  disarmLinks(root);
  for (const style of root.querySelectorAll('style')) {
    style.textContent = style.textContent.replace(SYMBOL_BULLET, '•');
  }
  fitToWidth([...root.querySelectorAll<HTMLElement>(':scope > section')]);
  post({ type: 'ready' });
}

show().catch(reportPreviewError);
