// Highlights search hits and keeps one of them selected. The app calls `previewFind` and
// `previewMove`, and each answers with a "search" message.
import { addStyles, hits, post, root, tellPlace } from './page';

const SELECTED = 'preview-selected';

let query = '';
let marks: HTMLElement[] = [];

/** Repeats the search after the page has added content. */
export function searchAgain(): void {
  previewFind(query);
}

function previewFind(value: unknown): void {
  query = String(value ?? '');
  clear();
  const wanted = lowered(query);
  if (wanted.trim()) marks = textNodes().flatMap((node) => markHits(node, wanted));
  select(0);
}

function previewMove(delta: number): void {
  select(hits.selected + delta);
}

function clear(): void {
  for (const mark of marks) mark.replaceWith(mark.textContent);
  if (marks.length > 0) root.normalize();
  marks = [];
  hits.selected = -1;
}

function textNodes(): Text[] {
  const nodes: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    if (node.data && !node.parentElement?.closest('script, style')) nodes.push(node);
  }
  return nodes;
}

function markHits(node: Text, wanted: string): HTMLElement[] {
  const text = lowered(node.data);
  const made: HTMLElement[] = [];
  const pieces: (string | Node)[] = [];
  let end = 0;
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, end)) {
    const mark = document.createElement('mark');
    mark.className = 'preview-hit';
    mark.textContent = node.data.slice(at, at + wanted.length);
    pieces.push(node.data.slice(end, at), mark);
    made.push(mark);
    end = at + wanted.length;
  }
  if (made.length > 0) node.replaceWith(...pieces, node.data.slice(end));
  return made;
}

function select(wanted: number): void {
  if (marks.length > 0) {
    marks[hits.selected]?.classList.remove(SELECTED);
    hits.selected = (wanted + marks.length) % marks.length;
    marks[hits.selected]?.classList.add(SELECTED);
    // Safari lays out a page or table that is off the screen only when it is measured, and would
    // scroll to a wrong place.
    marks[hits.selected]?.getBoundingClientRect();
    marks[hits.selected]?.scrollIntoView({ block: 'center', inline: 'nearest' });
    // Reports the new hit to the app. Usually scrolling does that, but nothing scrolls if the hit
    // is already visible.
    tellPlace();
  }
  post({ type: 'search', current: hits.selected + 1, total: marks.length });
}

/**
 * The text in lower case with its length unchanged, so that positions match the original. "İ", for
 * example, would become two characters and stays as it is.
 */
function lowered(text: string): string {
  const lower = text.toLocaleLowerCase();
  if (lower.length === text.length) return lower;
  return text.replace(/./gsu, (letter) => {
    const small = letter.toLocaleLowerCase();
    return small.length === letter.length ? small : letter;
  });
}

hits.select = select;
addStyles(`
  .preview-hit { background: transparent; color: #483f61; font-weight: 700; }
  .${SELECTED} { background: rgba(214, 207, 228, .45); }
`);
Object.assign(globalThis, { previewFind, previewMove });
