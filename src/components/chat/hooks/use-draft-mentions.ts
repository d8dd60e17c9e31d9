import { useState } from 'react';
import {
  appendMention,
  findMentionTrigger,
  frameMention,
  insertMention,
  type MentionCandidate,
  type MentionSpan,
  remapMentions,
} from '@/services/chat/codecs/mentions';

const UNMARKED = { text: '', spans: [] };

/** Whom the text being written mentions. Only groups offer to mention anybody. */
export function useDraftMentions(text: string, setText: (text: string) => void) {
  /** With the text that they belong to: it can also be changed from elsewhere. */
  const [marked, setMarked] = useState<{ text: string; spans: MentionSpan[] }>(UNMARKED);
  const spans = remapMentions(marked.text, text, marked.spans);
  /** At the end until the field has told another place. */
  const [caret = text.length, setCaret] = useState<number>();
  /** Where the field has to put the caret, until it has told that it did. */
  const [selection, setSelection] = useState<{ start: number; end: number }>();
  const trigger = findMentionTrigger(text, caret);

  function take({ text: next, cursor, span }: ReturnType<typeof appendMention>): void {
    setMarked({ text: next, spans: [...remapMentions(text, next, spans), span] });
    setText(next);
    setCaret(cursor);
    setSelection({ start: cursor, end: cursor });
  }

  return {
    ...{ spans, selection },
    /** What was typed behind an "@". */
    query: trigger?.query,

    /** The text becomes `next`. */
    follow(next: string): void {
      setMarked({ text: next, spans: remapMentions(text, next, spans) });
      // The field tells the caret's new place a little later.
      setCaret(Math.max(0, caret + next.length - text.length));
    },
    clear: (): void => setMarked(UNMARKED),

    moveCaret(place: number): void {
      setCaret(place);
      setSelection(undefined);
    },

    /** In place of what was typed. */
    pick(candidate: MentionCandidate): void {
      if (trigger) take(insertMention(text, trigger, candidate));
    },
    /** At the caret. */
    add: (candidate: MentionCandidate): void => take(appendMention(text, caret, candidate)),

    /** In a translation, whose names still stand there has a mention too. */
    framed: (written = text): string => frameMention(written, remapMentions(text, written, spans)),
  };
}
