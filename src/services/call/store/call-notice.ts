import { useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

const SHOWN_MS = 3000;

export interface CallNotice {
  /** Tells two notices with the same text apart. */
  id: number;
  /** Chinese, and translated where it is shown. */
  text: string;
}

const notice = createSnapshot<CallNotice | null>(null);
let shown = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Tells something above every page, whoever is on it: why a call has ended, or that the disk is full.
 * Takes the place of the notice before.
 */
export function showCallNotice(text: string): void {
  clearTimeout(timer);
  shown += 1;
  notice.set({ id: shown, text });
  timer = setTimeout(() => notice.set(null), SHOWN_MS);
}

export const useCallNotice = (): CallNotice | null =>
  useSyncExternalStore(notice.subscribe, notice.get);
