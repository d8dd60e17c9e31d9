import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

const SHOWN_MS = 3000;

export interface CallNotice {
  /** Distinguishes two notices with the same text. */
  id: number;
  /** The notice's text in Chinese. It is translated where it is shown. */
  text: string;
}

const notice = createSnapshot<CallNotice | null>(null);
let shown = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Shows a notice above every screen, for example why a call has ended or that the disk is full.
 * Replaces the previous notice.
 */
export function showCallNotice(text: string): void {
  clearTimeout(timer);
  shown += 1;
  notice.set({ id: shown, text });
  timer = setTimeout(() => notice.set(null), SHOWN_MS);
}

export const useCallNotice = (): CallNotice | null =>
  useSyncExternalStore(notice.subscribe, notice.get);
