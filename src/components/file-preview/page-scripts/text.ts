import { addStyles, documentBytes, post, root } from './page';
import './search';

/** A text says in no way how it is written. Old ones from China are in GBK, which has few gaps. */
function decoded(bytes: Uint8Array): string {
  const mark = (bytes[0] ?? 0) * 256 + (bytes[1] ?? 0);
  if (mark === 0xfffe) return new TextDecoder('utf-16le').decode(bytes);
  if (mark === 0xfeff) return new TextDecoder('utf-16be').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gbk').decode(bytes);
  }
}

addStyles(`
  body { background: #fff; }
  #root {
    font: 14px/24px sans-serif; overflow-wrap: anywhere; padding: 24px 22px; white-space: pre-wrap;
  }
`);
root.textContent = decoded(documentBytes());
post({ type: 'ready' });
