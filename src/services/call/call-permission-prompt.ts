import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

/**
 * What the user chose when asked to open the settings. "canceled": the question was closed without
 * a choice, because the call ended, the identity changed or a newer question replaced it.
 */
export type CallPermissionAnswer = 'settings' | 'decline' | 'canceled';

export interface CallPermissionRequest {
  /** "mic": the microphone was refused. "video": the camera was refused. */
  scene: 'mic' | 'video';
  resolve(answer: CallPermissionAnswer): void;
}

const request = createSnapshot<CallPermissionRequest | null>(null);

/** Offers to open the system's settings, because a refused permission can only be granted there. */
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
