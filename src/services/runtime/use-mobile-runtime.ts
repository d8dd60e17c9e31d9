import type { Did } from '@/lib/did';

/** Runs the signed-in identity: its connection, its contacts and groups. Nothing does so yet. */
export function useMobileRuntime(
  _isHydrated: boolean,
  _did: Did,
  _isLoggedIn: boolean,
  _deviceSession: number,
): void {}
