import { expect, test, vi } from 'vitest';
import { groupByInitial, nameInitial } from './name-initial';

test.each([
  [undefined, '#'],
  ['  ', '#'],
  [' anchor', 'A'],
  ['Élan', '#'],
  ['１号', '#'],
  ['9lives', '#'],
  ['😀 Ann', '#'],
  ['\u3400', '#'],
  ['阿姨', 'A'],
  ['陈晨', 'C'],
  ['李', 'L'],
  ['王', 'W'],
  ['张', 'Z'],
  ['匝', 'Z'],
  ['七七', 'Q'],
  ['西西', 'X'],
  ['丫丫', 'Y'],
  ['他', 'T'],
])('%j stands under %s', (name, letter) => {
  expect(nameInitial(name)).toBe(letter);
});

test('groups names by letter, "#" first, and sorts them', () => {
  const names = ['beacon', '王一', 'Bridge', '#tag', '安全', '王二', '7'];
  expect(groupByInitial(names, (name) => name)).toEqual([
    { title: '#', data: ['#tag', '7'] },
    { title: 'A', data: ['安全'] },
    { title: 'B', data: ['beacon', 'Bridge'] },
    { title: 'W', data: ['王二', '王一'] },
  ]);
});

test('equal names keep their order', () => {
  const people = [1, 2, 3].map((id) => ({ id, name: '张' }));
  expect(groupByInitial(people, ({ name }) => name)).toEqual([{ title: 'Z', data: people }]);
});

test('a phone that reads 吖 as "ya" has the same letters', () => {
  const { compare } = new Intl.Collator('zh-CN');
  const read = (text: string) => text.replace('吖', '鸦');
  vi.spyOn(Intl.Collator.prototype, 'compare', 'get').mockReturnValue((a: string, b: string) =>
    compare(read(a), read(b)),
  );
  expect([...'阿李张'].map(nameInitial)).toEqual(['A', 'L', 'Z']);
});
