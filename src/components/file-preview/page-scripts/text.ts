import { decodeText } from './decode-text';
import { addStyles, documentBytes, post, root } from './page';
import './search';

/** Longest text that is shown. Each laid-out letter takes some hundred bytes of memory. */
const MAX_LENGTH = 5_000_000;

addStyles(`
  body { background: #fff; }
  #root {
    font: 14px/24px sans-serif; overflow-wrap: anywhere; white-space: pre-wrap;
    padding: 24px calc(22px - var(--bar, 0px)) 24px 22px;
  }
`);
const text = decodeText(documentBytes(), navigator.language);
if (text.length > MAX_LENGTH) post({ type: 'too-large' });
else {
  root.textContent = text;
  post({ type: 'ready' });
}
