import { decodeText } from './decode-text';
import { addStyles, documentBytes, post, root } from './page';
import './search';

addStyles(`
  body { background: #fff; }
  #root {
    font: 14px/24px sans-serif; overflow-wrap: anywhere; padding: 24px 22px; white-space: pre-wrap;
  }
`);
root.textContent = decodeText(documentBytes(), navigator.language);
post({ type: 'ready' });
