// Lays out a worksheet as blocks of rows, so that a large one fits into the phone's memory.
import { addStyles } from './page';

/** So many cells with texts take several hundred megabytes of memory. */
export const MAX_CELLS = 250_000;
/** The browser lays out about so many rows at once: the visible ones, and some above and below. */
const ROWS_AT_ONCE = 130;
/** The memory that the layout of a cell takes, if the cell itself takes 1. */
const LAYOUT_SHARE = 6;
const MAX_SHARES = 380_000;

const FONT = '12px sans-serif';
const ROW_HEIGHT = 24;
const LEAST_WIDTH = 93;
/** The smallest width of the column that shows the rows' numbers, in pixels. */
const LEAST_NUMBER_WIDTH = 45;
/** The width that a cell needs besides its text: the space on both sides, and the border. */
const CELL_PADDING = 17;

/** Whether the sheet has too many cells or would take more than 500 MB of memory. */
export function isTooLarge(rows: number, columns: number): boolean {
  const cellsAtOnce = Math.min(rows, ROWS_AT_ONCE) * columns;
  // The sheet's memory, counted in cells. A row itself takes as much as a cell.
  const shares = rows * (columns + 1) + cellsAtOnce * LAYOUT_SHARE;
  return rows * columns > MAX_CELLS || shares > MAX_SHARES;
}

/**
 * A table whose first row has this number, counted from 0. The style sheet adds the numbers: an
 * element for each would take memory, and the search would find them.
 */
export function tableFrom(row: number): HTMLTableElement {
  const table = document.createElement('table');
  table.style.counterReset = `row ${row}`;
  return table;
}

/** A block of rows that the browser only lays out while it is near the visible part. */
export function blockOf(table: HTMLTableElement): HTMLElement {
  const block = document.createElement('div');
  block.className = 'rows';
  block.style.containIntrinsicHeight = `${table.rows.length * ROW_HEIGHT + 1}px`;
  block.append(table);
  return block;
}

/**
 * Finds the columns' widths for the whole sheet, because its rows are drawn as separate tables,
 * which must have the same columns.
 */
export function createColumnWidths(lastRow: number) {
  const pen = document.createElement('canvas').getContext('2d') as CanvasRenderingContext2D;
  pen.font = FONT;
  /**
   * The widths of single characters. Measuring whole texts would be more exact, but browsers keep
   * each measured text in memory.
   */
  const known = new Map<string, number>();

  function widthOf(text: string): number {
    let sum = 0;
    for (const character of text) {
      const width = known.get(character) ?? pen.measureText(character).width;
      known.set(character, width);
      sum += width;
    }
    return Math.ceil(sum);
  }

  const numbersWidth = Math.max(LEAST_NUMBER_WIDTH, widthOf(String(lastRow)) + CELL_PADDING);
  const widths: number[] = [];

  return {
    note(column: number, text: string): void {
      widths[column] = Math.max(widths[column] ?? LEAST_WIDTH, widthOf(text) + CELL_PADDING);
    },

    apply(sheetElement: HTMLElement): void {
      const total = widths.reduce((sum, width) => sum + width, numbersWidth);
      sheetElement.style.width = `max(100%, ${total}px)`;
      const columns = document.createElement('colgroup');
      for (const width of [numbersWidth, ...widths]) {
        const column = document.createElement('col');
        column.style.width = `${width}px`;
        columns.append(column);
      }
      for (const table of sheetElement.querySelectorAll('table')) {
        table.querySelector('colgroup')?.remove();
        table.prepend(columns.cloneNode(true));
      }
    },
  };
}

addStyles(`
  .rows { content-visibility: auto; }
  .rows + .rows { margin-top: -1px; }
  table {
    background: #fff; border-collapse: collapse; font: ${FONT}; table-layout: fixed; width: 100%;
  }
  tr { counter-increment: row; height: ${ROW_HEIGHT}px; }
  td, tr::before {
    border: 1px solid #e3e4ea; line-height: 15px; padding: 4px 8px; white-space: nowrap;
  }
  tr::before {
    background: #f5f6fa; color: #8c8c96; content: counter(row); display: table-cell;
    text-align: center;
  }
`);
