import { expect, test } from 'vitest';

test('a column is as wide in all blocks of rows as its longest text', async () => {
  document.body.innerHTML = '<div id="root"></div>';
  const { blockOf, createColumnWidths, tableFrom } = await import('./sheet-layout');
  const widths = createColumnWidths(2);
  const sheet = document.createElement('div');
  document.getElementById('root')?.append(sheet);
  for (const text of ['short', 'a text with 汉字 that is longer than any column']) {
    const table = tableFrom(0);
    const row = table.insertRow();
    for (const [column, cell] of [text, 'last'].entries()) {
      widths.note(column, cell);
      row.insertCell().textContent = cell;
    }
    sheet.append(blockOf(table));
  }
  widths.apply(sheet);

  const places = [...sheet.querySelectorAll('tr')].map((row) =>
    Array.from(row.cells, (cell) => cell.getBoundingClientRect().left),
  );
  expect(places[0]).toEqual(places[1]);
  for (const cell of sheet.querySelectorAll('td'))
    expect(cell.scrollWidth).toBeLessThanOrEqual(cell.clientWidth);
});
