import type { OidcKind } from '@/services/identity/account-seed';
import type { ZkMaterial } from '@/services/identity/zk-material';

/** A sign-in whose identity is still to be made, on the next screen. */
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

/** Gives it once, so that going back and forth makes no second identity. */
export function takePendingZkRegister(): PendingZkRegistration | null {
  const taken = pending;
  pending = null;
  return taken;
}
