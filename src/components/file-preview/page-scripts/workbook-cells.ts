import { type CellObject, type ParsingOptions, read, SSF, utils, type WorkBook } from '@e965/xlsx';

/** Texts are made of values only where a cell is drawn. */
const READING: ParsingOptions = {
  ...{ type: 'array', dense: true, cellNF: true },
  ...{ cellFormula: false, cellHTML: false, cellText: false },
};

/** Excel knows no longer ones. Files come from strangers, and a long one takes its time for each cell. */
const FORMAT_MAX = 255;

/** Many programs write "dd.mm.yyyy" and "0元" without the marks that the library asks for. */
const MARKED_OR_NOT = /"[^"]*"|\[[^\]]*\]|[\\_*].|上午\/下午|(?<![0#?])\.(?![0#?])|[^\0-\x7f]/g;

/**
 * What the library takes for formats that files name only by a number, as each country has its own:
 * the American order, in which most read another day, and a time that in Japan is a day.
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
        // The library knows most of the formats without a name only while it reads.
        withTexts ??= read(bytes, { ...READING, cellText: true });
        const text = withTexts.Sheets[name]?.['!data']?.[at]?.[column]?.w;
        if (/\/.*\//.test(text ?? '')) cell.z = DAY;
        // The money, too, is that of the country.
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
