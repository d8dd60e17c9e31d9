import type { OidcKind } from '@/services/identity/account-seed';
import type { ZkMaterial } from '@/services/identity/zk-material';

/** A finished sign-in for which the next screen will create the identity. */
export interface PendingZkRegistration {
  material: ZkMaterial;
  jwt: string;
  kind: OidcKind;
  iss: string;
}

let pending: PendingZkRegistration | null = null;

export function setPendingZkRegister(registration: PendingZkRegistration): void {
  pending = registration;
}

/**
 * Returns the finished sign-in only once. Otherwise reopening the screen that creates the identity
 * would create a second one.
 */
export function takePendingZkRegister(): PendingZkRegistration | null {
  const taken = pending;
  pending = null;
  return taken;
}
