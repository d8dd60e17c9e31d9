import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { SYNCED_FIELDS, type SyncedField } from './conv-pref-model';

/** The changed fields of a conversation, each with a counter that grows at each change. */
type Unsent = Readonly<Partial<Record<SyncedField, number>>>;

interface PrefOutboxPorts {
  load(): Promise<string | null | undefined>;
  save(text: string): Promise<void>;
}

/**
 * Remembers which changes the store doesn't have yet, even after a restart. Changes from other
 * devices don't overwrite them.
 */
export function createPrefOutbox({ load, save }: PrefOutboxPorts) {
  const unsent = new Map<string, Unsent>();
  const storing = createQueue();
  let isRead = false;
  let stored = '{}';

  async function read(): Promise<void> {
    if (isRead) return;
    const text = await load();
    for (const [sessionId, fields] of Object.entries(parse(text))) {
      unsent.set(sessionId, { ...fields, ...unsent.get(sessionId) });
    }
    stored = text ?? stored;
    isRead = true;
  }

  /**
   * Saves the unsent changes. Fails if the stored ones can't be loaded, so that it never overwrites
   * them.
   */
  async function store(): Promise<void> {
    await read();
    const text = JSON.stringify(Object.fromEntries(unsent));
    if (text === stored) return;
    await save(text);
    stored = text;
  }

  function set(sessionId: string, fields: Unsent): void {
    if (Object.keys(fields).length > 0) unsent.set(sessionId, fields);
    else unsent.delete(sessionId);
    storing(store).catch(logFailure('[convPref] 待回写偏好保存失败:'));
  }

  return {
    ready: (): Promise<void> => storing(read).catch(logFailure('[convPref] 待回写偏好读取失败:')),

    sessionIds: (): string[] => [...unsent.keys()],

    unsentOf: (sessionId: string): Unsent => unsent.get(sessionId) ?? {},

    add(sessionId: string, fields: readonly SyncedField[]): void {
      const before = unsent.get(sessionId) ?? {};
      const added = fields.map((field) => [field, (before[field] ?? 0) + 1]);
      set(sessionId, { ...before, ...Object.fromEntries(added) });
    },

    /**
     * Call this after the store has accepted the changes in `taken`. Fields that have changed again
     * since stay unsent.
     */
    settle(sessionId: string, taken: Unsent): void {
      const left = Object.entries(unsent.get(sessionId) ?? {}).filter(
        ([field, number]) => number !== taken[field as SyncedField],
      );
      set(sessionId, Object.fromEntries(left));
    },
  };
}

export const fieldsOf = (unsent: Unsent = {}): SyncedField[] =>
  SYNCED_FIELDS.filter((field) => unsent[field] !== undefined);

/** Reads the stored list of unsent changes. If the text is damaged, the list is empty. */
function parse(text: string | null | undefined): Record<string, Unsent> {
  try {
    return Object(JSON.parse(text || '{}'));
  } catch {
    return {};
  }
}
