import { useSyncExternalStore } from 'react';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { createSnapshot } from '@/lib/snapshot';

// Calls are not available yet: there is none, and whoever wants to start one is told so.

export type CallPhase =
  'idle' | 'calling' | 'ringing' | 'connecting' | 'connected' | 'rekeying' | 'ending' | 'ended';

export interface CallState {
  phase: CallPhase;
}

const call = createSnapshot<CallState>({ phase: 'idle' });
const startBlocked = createSnapshot<string | null>(null);
const permissionBlocked = createSnapshot<'mic' | null>(null);

export const currentCallState = call.get;
export const subscribeCallState = call.subscribe;

export const callActions = {
  start: (_peer: Did, _media: 'audio' | 'video'): void => startBlocked.set(t('功能开发中')),
  clearStartBlocked: (): void => startBlocked.set(null),
  clearPermissionBlocked: (): void => permissionBlocked.set(null),
};

export const useCallState = (): CallState =>
  useSyncExternalStore(subscribeCallState, currentCallState);

/** Why the last call didn't start, as people are to read it. */
export const useStartBlocked = (): string | null =>
  useSyncExternalStore(startBlocked.subscribe, startBlocked.get);

/** The permission that a call lacked. */
export const usePermissionBlocked = (): 'mic' | null =>
  useSyncExternalStore(permissionBlocked.subscribe, permissionBlocked.get);
