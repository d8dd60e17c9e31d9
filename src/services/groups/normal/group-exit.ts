import { logFailure } from '@/lib/errors';

/** A write whose answer got lost may have succeeded. Fails only if `confirm` finds no change. */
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

/** Whether the group has the values of the patch. */
export const hasTaken = <T extends object>(group: Partial<T> | null, patch: T): boolean =>
  (Object.keys(patch) as (keyof T)[]).every((key) => (group?.[key] || '') === (patch[key] || ''));
