import { expect, test } from 'vitest';
import { decodeText } from './decode-text';

const utf8 = new TextEncoder().encode('第一章 汽车');
const latin = 'Grüße aus München, schöne Straße';

test.each<[text: string, bytes: Iterable<number>, language: string]>([
  ['第一章 汽车', utf8, 'de'],
  ['第一章 汽�', utf8.slice(0, -1), 'zh-CN'],
  ['第一章�汽车', utf8.with(9, 0xff), 'zh-CN'],
  ['你好', [0xc4, 0xe3, 0xba, 0xc3], 'de'],
  [latin, Array.from(latin, (letter) => letter.charCodeAt(0)), 'zh-CN'],
  ['değil', [0x64, 0x65, 0xf0, 0x69, 0x6c], 'tr'],
  ['Привет', [0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2], 'ru'],
  ['你好', [0xff, 0xfe, 0x60, 0x4f, 0x7d, 0x59], 'en'],
])('reads %s', (text, bytes, language) => {
  expect(decodeText(Uint8Array.from(bytes), language)).toBe(text);
});
