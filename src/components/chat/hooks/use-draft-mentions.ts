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

/** The mentions in an unfinished message. Only groups offer them. */
export function useDraftMentions(text: string, setText: (text: string) => void) {
  /**
   * The mentions, and the composer's whole text when their positions were last set. If the
   * composer's text is a different one now, code outside this hook has changed it.
   */
  const [marked, setMarked] = useState<{ text: string; spans: MentionSpan[] }>(UNMARKED);
  const spans = remapMentions(marked.text, text, marked.spans);
  const [reportedCaret, setCaret] = useState<number>();
  /** The caret counts as being at the end of the text until the field has reported its place. */
  const caret = reportedCaret ?? text.length;
  /** Where the field has to put the caret. Undefined once the field has done so. */
  const [selection, setSelection] = useState<{ start: number; end: number }>();
  const trigger = findMentionTrigger(text, caret);
  /** The position of the "@" after which the user has closed the list of people. */
  const [closedAt, setClosedAt] = useState<number>();
  const isClosed = trigger !== null && trigger.at === closedAt;
  // The list opens again for the next "@", even if that one stands in the same place.
  if (closedAt !== undefined && !isClosed) setClosedAt(undefined);

  function take({ text: next, cursor, span }: ReturnType<typeof appendMention>): void {
    setMarked({ text: next, spans: [...remapMentions(text, next, spans), span] });
    setText(next);
    setCaret(cursor);
    setSelection({ start: cursor, end: cursor });
  }

  return {
    ...{ spans, selection },
    /** The text by which to search for people: what the user has typed after an "@". */
    query: isClosed ? undefined : trigger?.query,
    /** Offers nobody until the user types the next "@". */
    stopSearch: (): void => setClosedAt(trigger?.at),

    /**
     * Moves the mentions along when the user types. Must be called before the field's text is
     * changed to `next`.
     */
    follow(next: string): void {
      setMarked({ text: next, spans: remapMentions(text, next, spans) });
      // The caret's new place is calculated, because the field reports it only a little later.
      setCaret(Math.max(0, caret + next.length - text.length));
    },
    clear: (): void => setMarked(UNMARKED),

    moveCaret(place: number): void {
      setCaret(place);
      setSelection(undefined);
    },

    /** Replaces the "@" and the text after it by the mention. */
    pick(candidate: MentionCandidate): void {
      if (trigger) take(insertMention(text, trigger, candidate));
    },
    /** Inserts the mention at the caret. */
    add: (candidate: MentionCandidate): void => take(appendMention(text, caret, candidate)),

    /**
     * The text with its mentions, ready to be sent. `written` can be a translation: the mentions
     * whose names still appear in it are kept.
     */
    framed: (written = text): string => frameMention(written, remapMentions(text, written, spans)),
  };
}
