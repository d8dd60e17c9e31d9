import { type CellObject, type ParsingOptions, SSF, utils, type WorkBook } from '@e965/xlsx';

export const READING: ParsingOptions = {
  ...{ type: 'array', dense: true, cellNF: true, cellFormula: false, cellHTML: false },
};

/** Many programs write "dd.mm.yyyy" and "0元" without the marks that the library asks for. */
const MARKED_OR_NOT = /"[^"]*"|\[[^\]]*\]|[\\_*].|上午\/下午|(?<![0#?])\.(?![0#?])|[^\0-\x7f]/g;

/**
 * What the library makes of formats that files name only by a number, as each country has its own:
 * the American order, in which most read another day, and a time that in Japan is a day.
 */
const AMERICAN_DAY = /^\d+\/\d+\/\d\d(?= |$)/;
const DAY_OR_TIME = /^上午\/下午 .*/;

export function cellText(cell: CellObject, book: WorkBook): string {
  if (cell.t !== 'n') return utils.format_cell(cell);
  const write = (format: string): string =>
    SSF.format(format, cell.v, { date1904: book.Workbook?.WBProps?.date1904 });
  if (cell.w === undefined) {
    const marked = String(cell.z ?? 'General').replace(MARKED_OR_NOT, (part) =>
      part.length === 1 ? `\\${part}` : part,
    );
    try {
      return write(marked);
    } catch {
      return write('General');
    }
  }
  return cell.w
    .replace(AMERICAN_DAY, () => write('yyyy-mm-dd'))
    .replace(DAY_OR_TIME, () => write('[<1]h:mm:ss;yyyy-mm-dd'));
}
