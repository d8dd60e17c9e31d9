import { utils, write } from '@e965/xlsx';
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { readWorkbook } from './workbook-cells';
import { neededParts } from './workbook-parts';

const SHEET = 'xl/worksheets/sheet1.xml';

test.each([
  ['<hyperlink ref="A1:XFD1048576" location="A1"/>'],
  // Removing the inner link must not leave a new valid link.
  ['<hyper<hyperlink a="">link ref="A1:XFD1048576" location="A1"/>'],
])('a link over all cells makes none: %s', async (link) => {
  const book = { SheetNames: ['A'], Sheets: { A: utils.aoa_to_sheet([['Total']]) } };
  const zip = await JSZip.loadAsync(write(book, { type: 'array', bookType: 'xlsx' }));
  const sheet = (await zip.file(SHEET)?.async('string')) ?? '';
  zip.file(SHEET, sheet.replace('</sheetData>', `$&<hyperlinks>${link}</hyperlinks>`));
  const opened = readWorkbook(await neededParts(await zip.generateAsync({ type: 'uint8array' })));
  expect(opened.Sheets.A?.['!data']).toEqual([[expect.objectContaining({ v: 'Total' })]]);
});

test.each(['xlsb', 'ods'] as const)('no %s file is read as a workbook', async (bookType) => {
  const book = { SheetNames: ['A'], Sheets: { A: utils.aoa_to_sheet([['Total']]) } };
  const bytes = new Uint8Array(write(book, { type: 'array', bookType }));
  const parts = await neededParts(bytes);
  expect(() => readWorkbook(parts)).toThrow();
});
