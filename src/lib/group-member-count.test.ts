import { expect, test, vi } from 'vitest';
import { formatGroupJoinPreviewMembers } from './group-member-count';

const t = (text: string, params = {}) => `${text} ${JSON.stringify(params)}`;

const CASES: [string, number, string][] = [
  ['ru', 1, '1 участник'],
  ['ru', 21, '21 участник'],
  ['ru', 22, '22 участника'],
  ['ru', 11, '11 участников'],
  ['ru', 112, '112 участников'],
  ['ar', 0, '\u20680\u2069 أعضاء'],
  ['ar', 2, '\u20682\u2069 عضوان'],
  ['ar', 11, '\u206811\u2069 عضوًا'],
  ['ar', 100, '\u2068100\u2069 عضو'],
  ['en', -4, '{n} 名成员 {"n":0}'],
  ['en', Number.NaN, '{n} 名成员 {"n":0}'],
];

test.each(CASES)('%s, %d', (locale, count, text) => {
  expect(formatGroupJoinPreviewMembers(count, locale, t)).toBe(text);
  vi.stubGlobal('Intl', {});
  expect(formatGroupJoinPreviewMembers(count, locale, t)).toBe(text);
  vi.unstubAllGlobals();
});
