// Functions that all document pages share. The pages run in a web view that can't load anything.

declare global {
  // `reportPreviewError` is defined by the first script of each page, `ReactNativeWebView` by the
  // app or by the surrounding frame.
  function reportPreviewError(): void;
  var ReactNativeWebView: { postMessage(text: string): void };
}

/** The element that contains only the document. */
export const root = document.getElementById('root') as HTMLElement;

// On most computers, a scroll bar takes room from the page. There, the document's right margin is
// smaller by that, so that the document stays in the middle and as wide as without a bar.
root.style.overflowY = 'scroll';
export const bar = root.offsetWidth - root.clientWidth;
root.style.overflowY = '';
if (bar > 0) addStyles(`html, #root { --bar: ${bar}px; scrollbar-gutter: stable; }`);

export const post = (message: { type: string; [field: string]: unknown }): void =>
  ReactNativeWebView.postMessage(JSON.stringify(message));

/** Decodes the file, which is stored in the page as base64. */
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

// Worksheets scroll inside the root element, all other documents with the whole page.
const scrollers = [root, document.documentElement];

/**
 * The number of the visible worksheet, and the function that opens another one. In documents
 * without worksheets the number is always 0.
 */
export const parts = { shown: 0, open: async (_part: number): Promise<void> => {} };

/**
 * Index of the selected search hit, and the function that selects another one. The search sets
 * both.
 */
export const hits = { selected: -1, select: (_hit: number): void => {} };

/** The scroll position of each scroller, as a fraction of its full size. */
const scrolledNow = () =>
  scrollers.map(({ scrollLeft, scrollTop, scrollWidth, scrollHeight }) => ({
    left: scrollLeft / scrollWidth,
    top: scrollTop / scrollHeight,
  }));

function scrollTo(scrolled: ReturnType<typeof scrolledNow>): void {
  for (const [at, { left, top }] of scrolled.entries()) {
    const scroller = scrollers[at];
    scroller?.scrollTo(left * scroller.scrollWidth, top * scroller.scrollHeight);
  }
}

const placeNow = () => ({
  part: parts.shown,
  hit: hits.selected,
  scrolled: scrolledNow(),
});

export const tellPlace = (): void => post({ type: 'place', place: placeNow() });

/**
 * Returns to a place in the document that `tellPlace` has reported, possibly before this web page
 * was loaded anew.
 */
async function previewGoTo({ part, hit, scrolled }: ReturnType<typeof placeNow>): Promise<void> {
  if (part !== parts.shown) await parts.open(part);
  hits.select(hit);
  scrollTo(scrolled);
}

/**
 * Changes the zoom and keeps the same content at the top. The app may also send the current zoom
 * again, which does nothing.
 */
function previewZoom(zoom: number): void {
  if (zoom === zoomNow()) return;
  const scrolled = scrolledNow();
  root.style.zoom = String(zoom);
  scrollTo(scrolled);
}

/** A zoom of 1 is the size at which the document was laid out. */
export const zoomNow = (): number => Number(root.style.zoom) || 1;

/** Runs `dispose` once, when the app stops the page or the page is closed. */
export function onDispose(dispose: () => void): void {
  let isDone = false;
  function once(): void {
    if (!isDone) dispose();
    isDone = true;
  }
  Object.assign(globalThis, { previewDispose: once });
  addEventListener('pagehide', once);
}

// Listens in the capture phase, because scroll events of inner elements don't bubble.
addEventListener('scroll', tellPlace, { capture: true });
Object.assign(globalThis, { previewGoTo, previewZoom });
