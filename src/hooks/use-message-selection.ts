import { useState } from 'react';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { ownTextOf } from '@/services/chat/codecs/own-text';
import { isForwardable } from '@/services/chat/view/is-forwardable';
import { setForwardBuffer } from '@/state/forward-buffer';

interface IdSelection<Id> {
  selectMode: boolean;
  /**
   * Each change creates a new set, because screens notice a change only by comparing the objects.
   */
  selectedIds: ReadonlySet<Id>;
}

const NONE: ReadonlySet<never> = new Set();

const emptied = <Id>(ids: ReadonlySet<Id>): ReadonlySet<Id> => (ids.size > 0 ? NONE : ids);

export function useIdSelection<Id extends string>() {
  const [selection, setSelection] = useState<IdSelection<Id>>({
    selectMode: false,
    selectedIds: NONE,
  });
  const [operations] = useState(() => ({
    enter: (id?: Id): void =>
      setSelection({ selectMode: true, selectedIds: new Set(id === undefined ? [] : [id]) }),

    exit: (): void =>
      setSelection(({ selectedIds }) => ({ selectMode: false, selectedIds: emptied(selectedIds) })),

    toggle: (id: Id): void =>
      setSelection(({ selectMode, selectedIds }) => {
        const next = new Set(selectedIds);
        if (!next.delete(id)) next.add(id);
        return { selectMode, selectedIds: next };
      }),

    selectAll: (ids: Iterable<Id>): void =>
      setSelection(({ selectMode }) => ({ selectMode, selectedIds: new Set(ids) })),

    clear: (): void =>
      setSelection((before) => ({ ...before, selectedIds: emptied(before.selectedIds) })),
  }));

  return { ...selection, ...operations };
}

/** Manages the selected messages of a conversation and passes them to the screen for forwarding. */
export function useMessageSelection() {
  const { selectMode, selectedIds, enter, exit, toggle } = useIdSelection<MessageRowId>();

  return {
    ...{ selectMode, selectedIds, enter, exit, toggle },

    /**
     * Passes the messages to the screen for forwarding. If none of them can be forwarded, returns
     * `false` and changes nothing.
     */
    forward(messages: readonly ChatMessage[]): boolean {
      // Quotes and mentions aren't forwarded, because they name people and devices that a private
      // group must not learn about.
      const items = messages
        .filter(isForwardable)
        .map(({ id, text }) => ({ text: ownTextOf(text) || text, fwdOf: id }));
      if (items.length === 0) return false;
      setForwardBuffer(items);
      exit();
      return true;
    },
  };
}
