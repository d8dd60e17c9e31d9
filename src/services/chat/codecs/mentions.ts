import { frameFields, framePrefix, isFilledText } from './frame';

export const MENTION = framePrefix('mention:');

/** Takes the place of a DID if everybody is mentioned. */
export const MENTION_ALL = '@all';

/** If the text after "@" is longer, the user isn't searching for a name. */
export const QUERY_MAX = 32;

/** The position of a mention's label, including the "@", in UTF-16 units. `end` is exclusive. */
export interface MentionSpan {
  did: string;
  start: number;
  end: number;
}

export interface MentionCandidate {
  did: string;
  label: string;
}

export interface ParsedMention {
  text: string;
  mentions: MentionSpan[];
  all: boolean;
}

interface MentionTrigger {
  /** The position of the "@". */
  at: number;
  query: string;
}

interface MentionEdit {
  text: string;
  cursor: number;
  span: MentionSpan;
}

export function frameMention(text: string, spans: readonly MentionSpan[]): string {
  if (spans.length === 0) return text;
  const m = spans.map(({ did, start, end }) => ({ d: did, s: start, e: end }));
  return MENTION + JSON.stringify({ t: text, m, a: spans.some(isAll) });
}

export function parseMention(body: string): ParsedMention | null {
  const { t, m, a } = frameFields(MENTION, body);
  if (typeof t !== 'string') return null;
  const mentions = (Array.isArray(m) ? m : []).flatMap((entry) => readSpan(entry, t.length));
  return { text: t, mentions, all: a === true || mentions.some(isAll) };
}

export function mentionsDid(
  { mentions }: ParsedMention,
  normalize: (did: string) => string,
  did: string,
): boolean {
  const wanted = normalize(did);
  return mentions.some((span) => !isAll(span) && normalize(span.did) === wanted);
}

/** Finds the text that is being typed after an "@" at the beginning of a word. */
export function findMentionTrigger(text: string, cursor: number): MentionTrigger | null {
  const before = text.slice(0, Math.max(0, cursor));
  const at = before.lastIndexOf('@');
  const query = before.slice(at + 1);
  const opensWord = at >= 0 && !/\S/.test(before.charAt(at - 1));
  return opensWord && !/\s/.test(query) && query.length <= QUERY_MAX ? { at, query } : null;
}

export function insertMention(
  text: string,
  { at, query }: MentionTrigger,
  candidate: MentionCandidate,
): MentionEdit {
  const rest = text.slice(at + 1 + query.length);
  const { span, label } = place(candidate, at);
  return {
    text: text.slice(0, at) + label + blankBefore(rest) + rest,
    cursor: span.end + 1,
    span,
  };
}

export function appendMention(
  text: string,
  cursor: number,
  candidate: MentionCandidate,
): MentionEdit {
  const at = Math.max(0, cursor);
  const before = text.slice(0, at).replace(/\S$/, '$& ');
  const rest = text.slice(at);
  const { span, label } = place(candidate, before.length);
  const written = before + label + blankBefore(rest);
  return { text: written + rest, cursor: written.length, span };
}

/**
 * Updates the positions of the mentions after the text was edited. A mention is dropped if its
 * label is no longer in the text.
 */
export function remapMentions(
  oldText: string,
  newText: string,
  spans: readonly MentionSpan[],
): MentionSpan[] {
  const kept: MentionSpan[] = [];
  // Longer labels are looked up first, because "@Ann" is also found in "@Anna".
  for (const span of [...spans].sort((a, b) => b.end - b.start - (a.end - a.start))) {
    const label = oldText.slice(span.start, span.end);
    const isFree = (start: number) =>
      kept.every((other) => start + label.length <= other.start || start >= other.end);
    const stays = newText.startsWith(label, span.start) && isFree(span.start);
    let start = stays ? span.start : newText.indexOf(label);
    while (start >= 0 && !isFree(start)) start = newText.indexOf(label, start + 1);
    if (label && start >= 0) kept.push({ ...span, start, end: start + label.length });
  }
  return kept.sort((a, b) => a.start - b.start);
}

export function filterCandidates<C extends MentionCandidate>(
  candidates: readonly C[],
  query: string,
): C[] {
  const wanted = query.trim().toLowerCase();
  return candidates.filter(({ label }) => label.toLowerCase().includes(wanted));
}

const isAll = ({ did }: MentionSpan): boolean => did === MENTION_ALL;

const blankBefore = (rest: string): string => (/^\s/.test(rest) ? '' : ' ');

function place({ did, label }: MentionCandidate, start: number) {
  const written = label.startsWith('@') ? label : `@${label}`;
  return { label: written, span: { did, start, end: start + written.length } };
}

function readSpan(entry: unknown, textLength: number): MentionSpan[] {
  const { d, s, e } = Object(entry) as Record<string, unknown>;
  if (!isFilledText(d) || !Number.isInteger(s) || !Number.isInteger(e)) return [];
  const span = { did: d, start: s as number, end: e as number };
  return span.start >= 0 && span.start < span.end && span.end <= textLength ? [span] : [];
}
