export const INDEX_LETTERS: readonly string[] = [...'#ABCDEFGHIJKLMNOPQRSTUVWXYZ'];

/**
 * The first Chinese character of each letter in pinyin order. Characters with the same sound are
 * sorted by strokes. No pinyin begins with I, U or V.
 */
export const PINYIN_ANCHORS: readonly (readonly [letter: string, anchor: string])[] = [
  ['A', '吖'],
  ['B', '八'],
  ['C', '嚓'],
  ['D', '咑'],
  ['E', '妸'],
  ['F', '发'],
  ['G', '旮'],
  ['H', '哈'],
  ['J', '丌'],
  ['K', '咔'],
  ['L', '垃'],
  ['M', '妈'],
  ['N', '拏'],
  ['O', '噢'],
  ['P', '妑'],
  ['Q', '七'],
  ['R', '呥'],
  ['S', '仨'],
  ['T', '他'],
  ['W', '穵'],
  ['X', '夕'],
  ['Y', '丫'],
  ['Z', '帀'],
];

/** Sorts Chinese characters by pinyin. `null` if the script engine can't. */
const pinyin = createCollator();

function createCollator(): Intl.Collator | null {
  try {
    return new Intl.Collator('zh-CN');
  } catch {
    return null;
  }
}

/**
 * The index letter of a name: its first letter if that is A to Z, the first letter of the pinyin
 * for Chinese names, and "#" for all others.
 */
export function nameInitial(name: string | null | undefined): string {
  const first = (name ?? '').trim().charAt(0);
  if (/[a-z]/i.test(first)) return first.toUpperCase();
  return /[\u4E00-\u9FA5]/.test(first) ? pinyinInitial(first) : '#';
}

function pinyinInitial(character: string): string {
  if (!pinyin) return '#';
  let initial = 'A';
  // A is left out, because older phones read 吖 as "ya". All characters before B belong to A anyway.
  for (const [letter, anchor] of PINYIN_ANCHORS.slice(1)) {
    if (pinyin.compare(character, anchor) < 0) break;
    initial = letter;
  }
  return initial;
}

export interface InitialSection<T> {
  title: string;
  data: T[];
}

/** Groups items into sections in the order of `INDEX_LETTERS`. Each section is sorted by name. */
export function groupByInitial<T>(
  items: readonly T[],
  nameOf: (item: T) => string,
): InitialSection<T>[] {
  const sections = new Map<string, T[]>(INDEX_LETTERS.map((letter) => [letter, []]));
  for (const item of items) sections.get(nameInitial(nameOf(item)))?.push(item);

  return [...sections]
    .filter(([, data]) => data.length > 0)
    .map(([title, data]) => ({
      title,
      data: data.sort((a, b) => pinyin?.compare(nameOf(a), nameOf(b)) ?? 0),
    }));
}
