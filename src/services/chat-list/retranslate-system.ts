import { allCatalogs, t } from '@/i18n/i18n';
import { NOTICES } from '@/i18n/notices';
import { receivedUsername } from '@/lib/contacts/username-status';
import { cutText } from '@/lib/cut-text';
import { DIRECTION_MARKS } from '@/lib/direction-marks';
import { GROUP_NAME_MAX } from '@/lib/groups/group-name';
import { limitIdentityField, NICKNAME_MAX_UNITS } from '@/lib/identity-field';
import { receivedName } from '@/lib/received-name';

/**
 * The notices that phones send to all members of a group, and how the names in them are read. Phones
 * keep all other notices to themselves.
 */
const SENT: ReadonlyMap<string, (names: string) => string> = new Map([
  ['群主创建了群聊', peopleIn],
  ['群主更新了群头像', peopleIn],
  ['群主把群名改为「{name}」', (name) => receivedName(name, GROUP_NAME_MAX) ?? ''],
  ['群主添加了 {names}', peopleIn],
  ['群主移除了 {label}', peopleIn],
  ['{who} 加入了群组', peopleIn],
  ['{who} 退出了群组', peopleIn],
  ['{who} 通过邀请链接加入群组', peopleIn],
]);

/** The longest notice that a phone sends. It tells that a group's 500 members were added at once. */
const SENT_MAX = 12_000;
/** The longest notice that is shown. The chat never folds one up. */
const SHOWN_MAX = 2000;

interface Matcher {
  notice: string;
  pattern: RegExp;
  /** The names of the notice's placeholders, in the order in which `pattern` finds their values. */
  names: string[];
}

let matchers: Matcher[] | undefined;

/**
 * Translates a notice into the language of this device. Notices are stored in the language of the
 * device that wrote them. Any other text is returned unchanged.
 */
export const retranslateSystem = (text: string): string =>
  cutText(recognise(text)?.translated ?? text, SHOWN_MAX);

/**
 * Whether the app itself can have written this notice to a group, in any language. Every other text
 * is its sender's own, and must not look like the app's.
 */
export const isSentNotice = (text: string): boolean =>
  text.length <= SENT_MAX && SENT.has(recognise(text)?.notice ?? '');

function recognise(text: string): { notice: string; translated: string } | undefined {
  matchers ??= createMatchers();
  for (const { notice, pattern, names } of matchers) {
    const found = pattern.exec(text);
    if (!found) continue;
    const read = SENT.get(notice) ?? ((value: string) => value.replace(DIRECTION_MARKS, ''));
    const values = names.map((name, index) => [name, read(found[index + 1] ?? '')]);
    const translated = values.length > 0 ? t(notice, Object.fromEntries(values)) : t(notice);
    return { notice, translated };
  }
}

/** Cuts each name to the length that the app allows, so that none can hold a sentence. */
function peopleIn(names: string): string {
  const read = names
    .replace(DIRECTION_MARKS, '')
    .split('、')
    .map((name) => {
      const username = name.startsWith('@') && receivedUsername(name.slice(1));
      if (username) return `@${username}`;
      return limitIdentityField(receivedName(name) ?? '', NICKNAME_MAX_UNITS);
    });
  return read.join('、');
}

export function __resetRetranslateForTest(): void {
  matchers = undefined;
}

/**
 * Creates the patterns that recognise a notice in any language. Texts without placeholders come
 * first, then the longest pattern. Otherwise "You joined the group" could match a pattern in which
 * "You" is a name.
 */
const createMatchers = (): Matcher[] =>
  Object.keys(NOTICES['zh-Hans'])
    .flatMap((notice) => {
      // `notice` is Chinese, but the Chinese catalog may word it differently. Both versions are
      // recognised.
      const texts = new Set([notice, ...allCatalogs().map((catalog) => catalog[notice])]);
      return [...texts].flatMap((text) => (text ? matcherOf(notice, text) : []));
    })
    .sort(
      (a, b) =>
        Number(a.names.length > 0) - Number(b.names.length > 0) ||
        b.pattern.source.length - a.pattern.source.length,
    );

function matcherOf(notice: string, translated: string): Matcher {
  // `split` also returns what the parentheses match, so every second part is the name of a
  // placeholder.
  const parts = translated.split(/\{(\w+)\}/);
  const source = parts
    // Names may contain line breaks, which `.` doesn't match.
    .map((part, index) => (index % 2 === 0 ? escaped(part) : String.raw`([\s\S]+?)`))
    .join('');
  return {
    notice,
    pattern: new RegExp(`^${source}$`),
    names: parts.filter((_, index) => index % 2 === 1),
  };
}

const escaped = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`);
