import { useState } from 'react';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { ownTextOf } from '@/services/chat/codecs/own-text';
import { isForwardable } from '@/services/chat/view/is-forwardable';
import { setForwardBuffer } from '@/state/forward-buffer';

type Ids = ReadonlySet<MessageRowId>;

interface IdSelection {
  selectMode: boolean;
  /** Never changed in place, so that screens can compare. */
  selectedIds: Ids;
}

const NONE: Ids = new Set();

const emptied = (ids: Ids): Ids => (ids.size > 0 ? NONE : ids);

export function useIdSelection() {
  const [selection, setSelection] = useState<IdSelection>({ selectMode: false, selectedIds: NONE });
  const [operations] = useState(() => ({
    enter: (id?: MessageRowId): void =>
      setSelection({ selectMode: true, selectedIds: new Set(id === undefined ? [] : [id]) }),

    exit: (): void =>
      setSelection(({ selectedIds }) => ({ selectMode: false, selectedIds: emptied(selectedIds) })),

    toggle: (id: MessageRowId): void =>
      setSelection(({ selectMode, selectedIds }) => {
        const next = new Set(selectedIds);
        if (!next.delete(id)) next.add(id);
        return { selectMode, selectedIds: next };
      }),

    selectAll: (ids: Iterable<MessageRowId>): void =>
      setSelection(({ selectMode }) => ({ selectMode, selectedIds: new Set(ids) })),

    clear: (): void =>
      setSelection((before) => ({ ...before, selectedIds: emptied(before.selectedIds) })),
  }));

  return { ...selection, ...operations };
}

/** The selected messages of a conversation, and their way to the screen that forwards them. */
export function useMessageSelection() {
  const { selectMode, selectedIds, enter, exit, toggle } = useIdSelection();

  return {
    ...{ selectMode, selectedIds, enter, exit, toggle },

    /** Hands over what can be forwarded. False when nothing can: all stays as it is. */
    forward(messages: readonly ChatMessage[]): boolean {
      // A quote or mention tells of people and devices, whom a private group mustn't know.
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
