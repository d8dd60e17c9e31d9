import { expect, test } from 'vitest';
import { fileSaveName } from './file-save-name';

const a = (count: number) => 'a'.repeat(count);

test.each([
  ['report.pdf', 2, 'report (2).pdf'],
  ['a/b:c?.txt', 0, 'a_b_c_.txt'],
  ['../../x', 0, '.._.._x'],
  ['.bashrc', 1, '.bashrc (1)'],
  ['archive.', 1, 'archive. (1)'],
  ['a\u0007\ud800b', 0, 'a__b'],
  ['photo\u202egpj.exe', 0, 'photogpj.exe'],
  [' ', 0, '文件'],
  ['..', 0, '文件'],
  [`${a(300)}.pdf`, 0, `${a(248)}….pdf`],
  [`${'文'.repeat(100)}.txt`, 0, `${'文'.repeat(82)}….txt`],
  [`${a(247)}👍🏽👍🏽`, 0, `${a(247)}…`],
  [`b${a(5)}.${a(250)}`, 0, `b….${a(250)}`],
  [`b.${a(254)}`, 1, `b.${a(246)}… (1)`],
  [`e${'\u0301'.repeat(300)}.pdf`, 0, `e${'\u0301'.repeat(123)}….pdf`],
])('%j, number %d, is saved as %j', (name, sequence, saved) => {
  expect(fileSaveName(name, '文件', sequence)).toBe(saved);
});

test('what has no name at all is a file', () => {
  expect(fileSaveName('..', '')).toBe('file');
  expect(() => fileSaveName('a', '', -1)).toThrow('ERR_FILE_NAME_SEQUENCE');
});
