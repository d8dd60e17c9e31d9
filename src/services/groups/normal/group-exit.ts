import { logFailure } from '@/lib/errors';

/**
 * Runs a write, which may have succeeded although its answer got lost. So this fails only if
 * `confirm` finds no change either.
 */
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

export const isPatchApplied = <T extends object>(group: Partial<T> | null, patch: T): boolean =>
  (Object.keys(patch) as (keyof T)[]).every((key) => (group?.[key] || '') === (patch[key] || ''));
