// Lays out all pages with their texts, which can be searched and selected, and then reports
// "ready". Pages are drawn only while they are near the screen. The first ones are drawn while
// others are still laid out.
import './older-browsers';
import {
  getDocument,
  type PDFPageProxy,
  type RenderTask,
  TextLayer,
  VerbosityLevel,
} from 'pdfjs-dist/legacy/build/pdf.mjs';
// Sets `globalThis.pdfjsWorker`, which makes the library parse inside the page instead of starting
// a worker.
import 'pdfjs-dist/legacy/build/pdf.worker.mjs';
import { createBreather } from '@/lib/breather';
import { nextTurn } from '@/platform/next-turn.web';
import { addStyles, bar, documentBytes, onDispose, post, root, zoomNow } from './page';
import { createPasswords } from './pdf-passwords';
import './search';

/** Character maps and symbol fonts as base64, by file name. The build inserts them. */
declare const PDF_FILES: Record<string, string>;

/**
 * Largest width and height of a drawn page, in pixels. Some browsers draw nothing larger, and
 * phones would run out of memory.
 */
const MAX_SIDE = 4096;

/**
 * Largest picture inside a PDF that is decoded. A few bytes can contain a picture of gigabytes, but
 * even a large drawing, scanned at high quality, stays below this limit.
 */
const MAX_PIXELS = 80_000_000;

const UNSUPPORTED_LOCKS = [
  'unknown encryption method',
  'unsupported encryption algorithm',
  'Unknown crypto method',
];

class BundledFiles {
  async fetch({ filename }: { filename: string }) {
    const base64 = PDF_FILES[filename];
    if (!base64) throw new Error(`${filename} is not bundled`);
    return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  }
}

const loading = getDocument({
  data: documentBytes(),
  BinaryDataFactory: BundledFiles,
  useWasm: false,
  maxImageSize: MAX_PIXELS,
  verbosity: VerbosityLevel.WARNINGS,
});
// The library reports a picture that it leaves out only as a warning, and the page would look
// empty. All other warnings, for example about repaired files, are ignored.
console.warn = (text) => {
  if (/exceeded maximum allowed size/.test(text)) post({ type: 'too-large' });
};
const passwords = createPasswords();
const breathe = createBreather({ pause: nextTurn });
const pages = new Map<Element, PDFPageProxy>();
const drawings = new Map<Element, RenderTask>();
let isDisposed = false;

const observer = new IntersectionObserver(
  (entries) => {
    for (const { target, isIntersecting } of entries) {
      if (isIntersecting) drawOrFail(target);
      else clear(target);
    }
  },
  // Inside a frame, `rootMargin` only works if `root` is the document.
  { root: document, rootMargin: '600px 0px' },
);

const zoomObserver = new MutationObserver(() => {
  for (const section of drawings.keys()) drawOrFail(section);
});

async function show(): Promise<void> {
  loading.onPassword = passwords.ask;
  const book = await loading.promise;
  passwords.forget();
  zoomObserver.observe(root, { attributeFilter: ['style'] });
  for (let number = 1; number <= book.numPages && !isDisposed; number++) {
    await layOut(await book.getPage(number));
    await breathe();
  }
  if (!isDisposed) post({ type: 'ready' });
}

async function layOut(page: PDFPageProxy): Promise<void> {
  const viewport = viewportOf(page);
  const section = document.createElement('section');
  const container = document.createElement('div');
  container.className = 'textLayer';
  container.style.setProperty('--total-scale-factor', String(viewport.scale * page.userUnit));
  Object.assign(section.style, { width: `${viewport.width}px`, height: `${viewport.height}px` });
  section.append(container);
  root.append(section);
  pages.set(section, page);
  const textContentSource = await page.getTextContent();
  await new TextLayer({ textContentSource, container, viewport }).render();
  observer.observe(section);
}

/**
 * The page scaled to the window's width, of which 16 pixels stay free on each side, or more for a
 * wide scroll bar.
 */
function viewportOf(page: PDFPageProxy) {
  const { width } = page.getViewport({ scale: 1 });
  return page.getViewport({ scale: (innerWidth - 16 - Math.max(16, bar)) / width });
}

function drawOrFail(section: Element): void {
  draw(section).catch(() => isDisposed || reportPreviewError());
}

/** Draws a page. The previous picture stays until the new one is ready. */
async function draw(section: Element): Promise<void> {
  const page = pages.get(section);
  if (!page || isDisposed) return;
  drawings.get(section)?.cancel();
  const viewport = viewportOf(page);
  const ratio = sharpness(viewport);
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(viewport.width * ratio);
  canvas.height = Math.ceil(viewport.height * ratio);
  const task = page.render({ canvas, viewport, transform: [ratio, 0, 0, ratio, 0, 0] });
  drawings.set(section, task);
  try {
    await task.promise;
  } catch (error) {
    if (drawings.get(section) === task) throw error;
  }
  if (drawings.get(section) !== task) return discard(canvas);
  discard(section.querySelector('canvas'));
  section.prepend(canvas);
  post({ type: 'content-ready' });
}

/** Number of drawn pixels for each layout pixel of the page. */
function sharpness({ width, height }: { width: number; height: number }): number {
  const wanted = Math.min(devicePixelRatio || 1, 2) * zoomNow();
  return Math.min(wanted, MAX_SIDE / width, MAX_SIDE / height);
}

/**
 * Removes the picture of a page that is far from the screen, because a phone can't hold those of a
 * whole book.
 */
function clear(section: Element): void {
  const task = drawings.get(section);
  drawings.delete(section);
  task?.cancel();
  discard(section.querySelector('canvas'));
}

/**
 * Frees a canvas by making it empty. iPhones count the memory of removed canvases, too, and soon
 * allow no new ones.
 */
function discard(canvas: HTMLCanvasElement | null): void {
  if (!canvas) return;
  canvas.width = 0;
  canvas.height = 0;
  canvas.remove();
}

/**
 * Whether a PDF has an unsupported encryption. The library reports this only by the text of its
 * error.
 */
const isUnsupportedLock = ({ message = '', name = '', details = '' }) =>
  (name === 'FormatError' || details === `FormatError: ${message}`) &&
  UNSUPPORTED_LOCKS.includes(message);

addStyles(`
  section {
    background: #fff; content-visibility: auto; margin: 0 auto 12px; position: relative;
  }
  canvas { display: block; height: 100%; width: 100%; }
  .textLayer {
    --scale-round-x: 1px;
    --scale-round-y: 1px;
    inset: 0;
    line-height: 1;
    overflow: hidden;
    position: absolute;
    transform-origin: 0 0;
    user-select: text;
    -webkit-text-size-adjust: none;
  }
  .textLayer span, .textLayer br {
    color: transparent;
    font-size: calc(var(--total-scale-factor) * var(--min-font-size, 1) * var(--font-height, 0px));
    position: absolute;
    transform: rotate(var(--rotate, 0deg)) scaleX(var(--scale-x, 1))
      scale(calc(1 / var(--min-font-size, 1)));
    transform-origin: 0 0;
    white-space: pre;
  }
  .textLayer[data-main-rotation="90"] { transform: rotate(90deg) translateY(-100%); }
  .textLayer[data-main-rotation="180"] { transform: rotate(180deg) translate(-100%, -100%); }
  .textLayer[data-main-rotation="270"] { transform: rotate(270deg) translateX(-100%); }
  .textLayer .preview-hit { background: #fff; }
  .textLayer .preview-selected { background: #d6cfe4; }
`);
onDispose(() => {
  isDisposed = true;
  passwords.forget();
  observer.disconnect();
  zoomObserver.disconnect();
  for (const task of drawings.values()) task.cancel();
  loading.destroy().catch(() => console.warn('PREVIEW_PDF_DISPOSE'));
});
show().catch((error) => {
  if (isDisposed) return;
  if (isUnsupportedLock(error)) post({ type: 'unsupported-encryption' });
  else reportPreviewError();
});
