import type { Did } from '@/lib/did';
import type { IdentityContext } from '@/state/identity-context';

export type CurrentIdentity = Pick<
  IdentityContext,
  'currentIdentity' | 'currentIdentityGeneration' | 'subscribeCurrentIdentity'
>;

export interface IdentityCapture {
  owner: Did;
  generation: number;
  isCurrent(): boolean;
  /** Throws if the identity has changed, so that its files are never given to another one. */
  assertCurrent(): void;
}

/**
 * Remembers which identity is active when work on a file begins. `what` names the kind of file in
 * error codes.
 */
export function captureIdentity(
  identity: CurrentIdentity,
  what: 'FILE' | 'IMAGE' | 'VIDEO' = 'FILE',
): IdentityCapture {
  const owner = identity.currentIdentity();
  const generation = identity.currentIdentityGeneration();
  if (!owner) throw new Error(`ERR_${what}_ACCOUNT_REQUIRED`);
  const isCurrent = () =>
    identity.currentIdentity() === owner && identity.currentIdentityGeneration() === generation;
  return {
    owner,
    generation,
    isCurrent,
    assertCurrent() {
      if (!isCurrent()) throw new Error(`ERR_${what}_ACCOUNT_CHANGED`);
    },
  };
}
