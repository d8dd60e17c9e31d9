import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { type ConversationPref, SYNCED_FIELDS, type SyncedField } from './conv-pref-model';

/** The fields that a session has changed, each with the version of the record that changed it. */
type Unsent = Partial<Record<SyncedField, number>>;

interface PrefOutboxPorts {
  load(): Promise<string | null | undefined>;
  save(text: string): Promise<void>;
}

/**
 * Which changes of preferences the store hasn't taken yet. They outlive the app, and what comes from
 * other devices doesn't replace them.
 */
export function createPrefOutbox({ load, save }: PrefOutboxPorts) {
  const unsent = new Map<string, Unsent>();
  /** Sessions of which a record didn't reach the store, or may not have. */
  const overdue = new Set<string>();
  const storing = createQueue();
  let isRead = false;
  let stored = '{}';

  async function read(): Promise<void> {
    if (isRead) return;
    const text = await load();
    for (const [sessionId, fields] of Object.entries(parse(text))) {
      unsent.set(sessionId, { ...fields, ...unsent.get(sessionId) });
      overdue.add(sessionId);
    }
    stored = text ?? stored;
    isRead = true;
  }

  /** What could not be read is never overwritten. */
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

    /** What this record would bring to the store. */
    fieldsOf: ({ sessionId, version }: ConversationPref): SyncedField[] =>
      SYNCED_FIELDS.filter((field) => {
        const changedIn = unsent.get(sessionId)?.[field];
        return changedIn !== undefined && changedIn <= version;
      }),

    add({ sessionId, version }: ConversationPref, fields: readonly SyncedField[]): void {
      if (fields.length === 0) return;
      const added = Object.fromEntries(fields.map((field) => [field, version]));
      set(sessionId, { ...unsent.get(sessionId), ...added });
    },

    isOverdue: (sessionId: string): boolean => overdue.has(sessionId),
    noteOverdue: (sessionId: string): void => void overdue.add(sessionId),

    /** The store has taken this record. What was changed later is still to be sent. */
    settle({ sessionId, version }: ConversationPref): void {
      overdue.delete(sessionId);
      const left = Object.entries(unsent.get(sessionId) ?? {}).filter(
        ([, changedIn]) => changedIn > version,
      );
      set(sessionId, Object.fromEntries(left));
    },

    drop: (sessionId: string): void => set(sessionId, {}),
  };
}

/** Nothing when the text is damaged. */
function parse(text: string | null | undefined): Record<string, Unsent> {
  try {
    return Object(JSON.parse(text || '{}'));
  } catch {
    return {};
  }
}
