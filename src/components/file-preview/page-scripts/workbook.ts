// Shows one worksheet at a time as a plain table. A large one is built in small steps, so that the
// page stays responsive and the first rows appear at once.
import { set_cptable, utils, type WorkBook, type WorkSheet } from '@e965/xlsx';
import * as codePages from '@e965/xlsx/dist/cpexcel.full.mjs';
import { addStyles, documentBytes, onDispose, parts, post, root, tellPlace } from './page';
import { searchAgain } from './search';
import { blockOf, createColumnWidths, isTooLarge, MAX_CELLS, tableFrom } from './sheet-layout';
import { limitUnpackedSize } from './unpacked-size';
import { cellText, readWorkbook } from './workbook-cells';
import { neededParts } from './workbook-parts';

const BATCH_ROWS = 100;
const BATCH_CELLS = 1200;
const BATCH_MS = 8;
/** A cell has up to five XML tags, for its value, its formula and its text. */
const MAX_TAGS = 5 * MAX_CELLS;
/**
 * Longest total text in UTF-16 units. It needs a limit of its own, because any number of cells can
 * share one long text.
 */
const MAX_TEXT = 20_000_000;

let isDisposed = false;
/** Number of the newest worksheet build. Earlier builds stop when it changes. */
let generation = 0;

async function show(): Promise<void> {
  const bytes = documentBytes();
  await limitUnpackedSize(bytes, { maxTags: MAX_TAGS });
  // Workbooks older than Excel 97 store their texts in a legacy code page.
  set_cptable(codePages);
  const book = readWorkbook(await neededParts(bytes));
  const tabs = document.createElement('nav');
  root.before(tabs);

  const buttons = book.SheetNames.map((name, part) => {
    const tab = document.createElement('button');
    tab.textContent = name;
    tab.onclick = () => parts.open(part).then(tellPlace, reportPreviewError);
    return tab;
  });
  tabs.append(...buttons);
  parts.open = (part) => {
    parts.shown = part;
    for (const [at, tab] of buttons.entries()) tab.classList.toggle('selected', at === part);
    return build(book, book.SheetNames[part] ?? '');
  };
  if (buttons[0]) await parts.open(0);
  else post({ type: 'ready' });
}

async function build(book: WorkBook, name: string): Promise<void> {
  const sheet = book.Sheets[name] ?? {};
  generation += 1;
  const own = generation;
  const isOutdated = () => isDisposed || own !== generation;
  const { s: first, e: last } = usedRange(sheet);
  if (isTooLarge(last.r - first.r + 1, last.c - first.c + 1)) return post({ type: 'too-large' });

  let textLeft = MAX_TEXT;
  const widths = createColumnWidths(last.r + 1);
  const sheetElement = document.createElement('div');
  const later = document.createDocumentFragment();
  root.replaceChildren(sheetElement);
  for (let row = first.r; row <= last.r; ) {
    const isFirst = row === first.r;
    const startedAt = performance.now();
    const table = tableFrom(row);
    let cells = 0;
    for (let rows = 0; row <= last.r && rows < BATCH_ROWS && cells < BATCH_CELLS; rows++, row++) {
      const line = document.createElement('tr');
      for (let column = first.c; column <= last.c; column++) {
        const cell = sheet['!data']?.[row]?.[column];
        const text = cell ? cellText(cell, book) : '';
        textLeft -= text.length;
        if (textLeft < 0) return post({ type: 'too-large' });
        widths.note(column - first.c, text);
        line.insertCell().textContent = text;
        cells += 1;
        if (cells % BATCH_CELLS === 0 && column < last.c) {
          await nextTurn();
          if (isOutdated()) return;
        }
      }
      table.append(line);
      // Later blocks of rows end after a time limit. The first one doesn't, because it has to fill
      // the screen until the others appear.
      if (!isFirst && performance.now() - startedAt >= BATCH_MS) rows = BATCH_ROWS;
    }
    (isFirst ? sheetElement : later).append(blockOf(table));
    if (isFirst) {
      widths.apply(sheetElement);
      post({ type: 'content-ready' });
    }
    await nextTurn();
    if (isOutdated()) return;
  }
  sheetElement.append(later);
  widths.apply(sheetElement);
  searchAgain();
  post({ type: 'ready' });
}

/**
 * The range of the cells with content. The range that a file states also covers empty cells with a
 * style, often millions of them.
 */
function usedRange(sheet: WorkSheet) {
  const { s: first } = utils.decode_range(sheet['!ref'] ?? 'A1');
  const rows = sheet['!data'] ?? [];
  const width = rows.reduce((widest, row) => Math.max(widest, row?.length ?? 0), 0);
  return {
    s: first,
    e: { r: Math.max(first.r, rows.length - 1), c: Math.max(first.c, width - 1) },
  };
}

const nextTurn = () => new Promise((resolve) => setTimeout(resolve));

addStyles(`
  html, body { height: 100%; scrollbar-gutter: auto; }
  body { display: flex; flex-direction: column; }
  nav { background: #fff; display: flex; flex: none; gap: 8px; overflow-x: auto; padding: 8px 16px; }
  nav:empty { display: none; }
  nav button {
    background: #fff; border: 1px solid #e3e4ea; border-radius: 8px; color: #6b6b76; flex: none;
    font: 13px sans-serif; padding: 6px 12px; white-space: nowrap;
  }
  nav .selected { background: #483f61; border-color: #483f61; color: #fff; }
  #root { flex: 1; min-height: 0; overflow: auto; }
`);
onDispose(() => {
  isDisposed = true;
});
show().catch(reportPreviewError);
