// What all document pages share. They run in a web view that may load nothing.

declare global {
  // The first script of each page defines the one, the app or its frame the other.
  function reportPreviewError(): void;
  var ReactNativeWebView: { postMessage(text: string): void };
}

/** Holds the document, and nothing else. */
export const root = document.getElementById('root') as HTMLElement;

export const post = (message: { type: string; [field: string]: unknown }): void =>
  ReactNativeWebView.postMessage(JSON.stringify(message));

/** The file, which the page carries as base64. */
export function documentBytes(): Uint8Array<ArrayBuffer> {
  const holder = document.getElementById('document');
  const binary = atob(holder?.textContent ?? '');
  holder?.remove();
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

export function addStyles(css: string): void {
  const style = document.createElement('style');
  style.textContent = css;
  document.head.append(style);
}

/** What stands at the top stays there. The app also tells the zoom that there is already. */
function previewZoom(zoom: number): void {
  if (zoom === zoomNow()) return;
  // Worksheets scroll within the root, all others as a whole.
  const places = [root, document.documentElement].map((scroller) => {
    const { scrollLeft, scrollTop, scrollWidth, scrollHeight } = scroller;
    return { scroller, left: scrollLeft / scrollWidth, top: scrollTop / scrollHeight };
  });
  root.style.zoom = String(zoom);
  for (const { scroller, left, top } of places)
    scroller.scrollTo(left * scroller.scrollWidth, top * scroller.scrollHeight);
}

/** 1 means as the document was laid out. */
export const zoomNow = (): number => Number(root.style.zoom) || 1;

/** Called once: when the app stops the page, or the page goes. */
export function onDispose(dispose: () => void): void {
  let isDone = false;
  function once(): void {
    if (!isDone) dispose();
    isDone = true;
  }
  Object.assign(globalThis, { previewDispose: once });
  addEventListener('pagehide', once);
}

Object.assign(globalThis, { previewZoom });
