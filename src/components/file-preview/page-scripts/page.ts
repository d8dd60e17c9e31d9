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

// Worksheets scroll within the root, all others as a whole.
const scrollers = [root, document.documentElement];

/** A workbook shows one part at a time, and sets how another opens. */
export const parts = { shown: 0, open: async (_part: number): Promise<void> => {} };

/** Which hit of a search is selected, counted from 0. The search sets how another is. */
export const hits = { selected: -1, select: (_hit: number): void => {} };

/** Of each scroller, as shares of its whole size. */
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

/** To a place that it told before, maybe as another page of the same document. */
async function previewGoTo({ part, hit, scrolled }: ReturnType<typeof placeNow>): Promise<void> {
  if (part !== parts.shown) await parts.open(part);
  hits.select(hit);
  scrollTo(scrolled);
}

/** What stands at the top stays there. The app also tells the zoom that there is already. */
function previewZoom(zoom: number): void {
  if (zoom === zoomNow()) return;
  const scrolled = scrolledNow();
  root.style.zoom = String(zoom);
  scrollTo(scrolled);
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

// Those within the page don't bubble.
addEventListener('scroll', tellPlace, { capture: true });
Object.assign(globalThis, { previewGoTo, previewZoom });
