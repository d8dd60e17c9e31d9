import type { Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { createGroupRemoval, type GroupRemovalPorts } from '@/services/groups/forget-group';
import { checkSignedIn } from '@/services/groups/signed-in';
import type { IdentityContext } from '@/state/identity-context';

export interface GroupExitPorts extends GroupRemovalPorts {
  authSnapshot: IdentityContext['authSnapshot'];
}

/**
 * Leaves or dissolves a group by `write`, and then removes it from this device. Fails if another
 * identity has signed in meanwhile.
 */
export function createGroupExit(ports: GroupExitPorts) {
  const { authSnapshot } = ports;
  const removeGroup = createGroupRemoval(ports);

  return async function exit(
    did: Did,
    groupId: string,
    write: () => Promise<unknown>,
    confirm: () => Promise<boolean>,
    noteExit: () => Promise<void> = async () => {},
  ): Promise<void> {
    checkSignedIn(authSnapshot, did);
    const { gen } = authSnapshot();
    await confirmGroupWrite(write, confirm);
    if (authSnapshot().gen === gen) await noteExit();
    if (authSnapshot().gen !== gen) throw new CodedError('ERR_STALE_SESSION');
    await removeGroup(did, groupId);
  };
}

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
