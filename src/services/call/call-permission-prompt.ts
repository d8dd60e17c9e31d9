import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

/** "canceled": the call went on without the user, or there is a newer question. */
export type CallPermissionAnswer = 'settings' | 'decline' | 'canceled';

export interface CallPermissionRequest {
  /** "mic": no microphone. "video": no camera. */
  scene: 'mic' | 'video';
  resolve(answer: CallPermissionAnswer): void;
}

const request = createSnapshot<CallPermissionRequest | null>(null);

/** Offers the system's settings, where alone a refused permission can be given. */
export function askCallPermissionSettings(
  scene: CallPermissionRequest['scene'],
): Promise<CallPermissionAnswer> {
  cancelCallPermissionSettings();
  return new Promise((resolve) => request.set({ scene, resolve }));
}

export function answerCallPermissionSettings(answer: CallPermissionAnswer): void {
  const open = request.get();
  request.set(null);
  open?.resolve(answer);
}

export function cancelCallPermissionSettings(): void {
  if (request.get()) answerCallPermissionSettings('canceled');
}

export const useCallPermissionRequest = (): CallPermissionRequest | null =>
  useSyncExternalStore(request.subscribe, request.get);
