import { type ReactNode, useSyncExternalStore } from 'react';
import { createSnapshot } from '@/lib/snapshot';

// The chat list's menu and its confirmation dialog have to cover the tab bar, which the list itself
// can't do. So the list passes them to a component above the tabs, by this module.

export interface ConvMenuHandlers {
  onTogglePin: () => void;
  onToggleMute: () => void;
  onMarkRead: () => void;
  onHide: () => void;
  onDelete: () => void;
}

export interface ConvMenuState {
  /** The content of the pressed row, which is drawn again above the tabs. */
  row: ReactNode;
  /** The distance of the pressed row from the top of the window. */
  rowTop: number;
  rowHeight: number;
  pinned: boolean;
  muted: boolean;
  handlers: ConvMenuHandlers;
}

export interface ConvConfirmState {
  title: string;
  message?: string;
  confirmLabel?: string;
  danger?: boolean;
  onConfirm: () => void;
}

interface ConvOverlay {
  menu: ConvMenuState | null;
  confirm: ConvConfirmState | null;
}

const NOTHING: ConvOverlay = { menu: null, confirm: null };

const overlay = createSnapshot(NOTHING);

const change = (part: Partial<ConvOverlay>) => overlay.set({ ...overlay.get(), ...part });

export const useConvOverlay = (): ConvOverlay =>
  useSyncExternalStore(overlay.subscribe, overlay.get);

export const openConvMenu = (menu: ConvMenuState): void => change({ menu });

export const openConvConfirm = (confirm: ConvConfirmState): void => change({ confirm });

export function closeConvMenu(): void {
  if (overlay.get().menu) change({ menu: null });
}

export function closeConvConfirm(): void {
  if (overlay.get().confirm) change({ confirm: null });
}

export function resetConvOverlay(): void {
  if (overlay.get() !== NOTHING) overlay.set(NOTHING);
}
