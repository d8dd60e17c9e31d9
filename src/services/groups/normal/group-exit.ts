import { logFailure } from '@/lib/errors';

/** A request whose answer got lost may have been carried out. Only else has it failed. */
export async function confirmGroupWrite(
  write: () => Promise<unknown>,
  confirm: () => Promise<boolean>,
): Promise<void> {
  try {
    await write();
  } catch (error) {
    const isDone = await confirm().catch(logFailure('[group-exit] Unable to confirm the write:'));
    if (!isDone) throw error;
  }
}

/** Whether a group has what a change has brought. */
export const hasTaken = <T extends object>(group: Partial<T> | null, patch: T): boolean =>
  (Object.keys(patch) as (keyof T)[]).every((key) => (group?.[key] || '') === (patch[key] || ''));
