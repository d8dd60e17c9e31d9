import { type CellObject, type ParsingOptions, read, SSF, utils, type WorkBook } from '@e965/xlsx';

/**
 * Options for reading a workbook without its cells' texts, which are created only when a cell is
 * drawn.
 */
const READING: ParsingOptions = {
  ...{ type: 'array', dense: true, cellNF: true },
  ...{ cellFormula: false, cellHTML: false, cellText: false },
};

/**
 * The longest number format that Excel allows. A sender could use a much longer one to make each
 * cell slow.
 */
const FORMAT_MAX = 255;

/**
 * Text in a cell's number format, with or without the quotation marks that the spreadsheet library
 * requires. Many programs write "dd.mm.yyyy" and "0元" without them.
 */
const MARKED_OR_NOT = /"[^"]*"|\[[^\]]*\]|[\\_*].|上午\/下午|(?<![0#?])\.(?![0#?])|[^\0-\x7f]/g;

/**
 * Two number formats whose look depends on the reader's country. A file contains only the format's
 * id, and the spreadsheet library chooses a look, which `cellText` replaces. Most people would
 * misread `AMERICAN_DAY`. `DAY_OR_TIME` is a time in China but a date in Japan, so values below 1
 * are shown as a time and others as a date.
 */
const AMERICAN_DAY = /^m\/d\/yy(?= h:mm$|$)/;
const DAY_OR_TIME = /^"上午\/下午 .*/;
const DAY = 'yyyy-mm-dd';

export function readWorkbook(bytes: Uint8Array): WorkBook {
  const book = read(bytes, READING);
  let withTexts: WorkBook | undefined;
  for (const [name, { '!data': rows = [] }] of Object.entries(book.Sheets)) {
    rows.forEach((row, at) => {
      row?.forEach((cell, column) => {
        if (cell.t !== 'n' || cell.z !== undefined) return;
        // The spreadsheet library applies most of its own number formats only while it reads a
        // file. So the file is read again, this time with the formatted text of each cell.
        withTexts ??= read(bytes, { ...READING, cellText: true });
        const text = withTexts.Sheets[name]?.['!data']?.[at]?.[column]?.w;
        if (/\/.*\//.test(text ?? '')) cell.z = DAY;
        // Some of these formats show an amount in the currency of the reader's country, which isn't
        // known here. So the library's dollar sign is removed.
        else cell.w = text?.replace('$', '');
      });
    });
  }
  return book;
}

export function cellText(cell: CellObject, book: WorkBook): string {
  if (cell.t !== 'n') return utils.format_cell(cell);
  const write = (format: string): string =>
    SSF.format(format, cell.v, { date1904: book.Workbook?.WBProps?.date1904 });
  const format = String(cell.z ?? 'General')
    .replace(AMERICAN_DAY, DAY)
    .replace(DAY_OR_TIME, `[<1]h:mm:ss;${DAY}`);
  return cell.w ?? inFormat(format, write);
}

function inFormat(format: string, write: (format: string) => string): string {
  if (format.length > FORMAT_MAX) return write('General');
  try {
    return write(format.replace(MARKED_OR_NOT, (part) => (part.length === 1 ? `\\${part}` : part)));
  } catch {
    return write('General');
  }
}
