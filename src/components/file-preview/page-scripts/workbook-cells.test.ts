import { utils, write } from '@e965/xlsx';
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { cellText, readWorkbook } from './workbook-cells';

const NOON = 46115.5;

/** The text of the first cell. `format` is a number for a built-in format, or the format's text. */
async function shown(value: number, format: string | number, date1904 = false): Promise<string> {
  const sheet = utils.aoa_to_sheet([[value]]);
  sheet.A1.z = typeof format === 'string' ? format : '0.00';
  const book = { SheetNames: ['A'], Sheets: { A: sheet }, Workbook: { WBProps: { date1904 } } };
  const zip = await JSZip.loadAsync(write(book, { type: 'array', bookType: 'xlsx' }));
  const styles = (await zip.file('xl/styles.xml')?.async('string')) ?? '';
  if (typeof format === 'number')
    zip.file('xl/styles.xml', styles.replace('numFmtId="2"', `numFmtId="${format}"`));
  const opened = readWorkbook(await zip.generateAsync({ type: 'uint8array' }));
  const cell = opened.Sheets.A?.['!data']?.[0]?.[0];
  return cell ? cellText(cell, opened) : '';
}

test.each([
  [14, '2026-04-03'],
  [22, '2026-04-03 12:00'],
  [31, '2026-04-03'],
  [44, ' 46,115.50 '],
  [56, '2026-04-03'],
  ['dd/mm/yy', '03/04/26'],
  ['dd.mm.yyyy hh.mm', '03.04.2026 12.00'],
  ['d. mmmm yyyy', '3. April 2026'],
  ['yyyy年m月d日', '2026年4月3日'],
  ['yyyy"年"m"月"d"日"', '2026年4月3日'],
  ['0.00 "Std."', '46115.50 Std.'],
  ['_-* #,##0.00\\ [$€-407]_-', ' 46,115.50 € '],
  ['mm:ss.0', '00:00.0'],
])('format %s shows %s', async (format, text) => {
  expect(await shown(NOON, format)).toBe(text);
});

test('a time has no day, and old Macs count from 1904', async () => {
  expect(await shown(0.25, 32)).toBe('6:00:00');
  expect(await shown(NOON, 14, true)).toBe('2030-04-04');
  expect(await shown(1.5, '[h]:mm', true)).toBe('36:00');
});

test('a format that never ends keeps nobody waiting', async () => {
  for (const sign of '[_') expect(await shown(NOON, sign.repeat(200_000))).toBe('46115.5');
});
