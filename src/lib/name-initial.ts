/** In the order of an index bar. */
export const INDEX_LETTERS: readonly string[] = [...'#ABCDEFGHIJKLMNOPQRSTUVWXYZ'];

/** The character with which each letter begins in pinyin order. No reading begins with I, U or V. */
export const PINYIN_ANCHORS: readonly (readonly [letter: string, anchor: string])[] = [
  ['A', '阿'],
  ['B', '八'],
  ['C', '嚓'],
  ['D', '搭'],
  ['E', '蛾'],
  ['F', '发'],
  ['G', '噶'],
  ['H', '哈'],
  ['J', '击'],
  ['K', '喀'],
  ['L', '垃'],
  ['M', '妈'],
  ['N', '拿'],
  ['O', '哦'],
  ['P', '啪'],
  ['Q', '期'],
  ['R', '然'],
  ['S', '撒'],
  ['T', '塌'],
  ['W', '挖'],
  ['X', '昔'],
  ['Y', '压'],
  ['Z', '匝'],
];

/** Sorts Han characters by their reading. `null` where the engine can't. */
const pinyin = createCollator();

function createCollator(): Intl.Collator | null {
  try {
    return new Intl.Collator('zh-CN');
  } catch {
    return null;
  }
}

/** The index letter of a name: Latin letters as they are, Han characters by their pinyin. */
export function nameInitial(name: string | null | undefined): string {
  const first = (name ?? '').trim().charAt(0);
  if (/[a-z]/i.test(first)) return first.toUpperCase();
  return /[\u4E00-\u9FA5]/.test(first) ? pinyinInitial(first) : '#';
}

function pinyinInitial(character: string): string {
  let initial = '#';
  for (const [letter, anchor] of PINYIN_ANCHORS) {
    if (!pinyin || pinyin.compare(character, anchor) < 0) break;
    initial = letter;
  }
  return initial;
}

export interface InitialSection<T> {
  title: string;
  data: T[];
}

/** Sections in the order of `INDEX_LETTERS`, each sorted by name. */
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
