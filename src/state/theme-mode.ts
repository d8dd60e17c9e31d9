import { useSyncExternalStore } from 'react';
import { createStoredChoice } from './stored-choice';

export type ThemeMode = 'light' | 'dark' | 'system';

/** The labels are source texts, which the screen translates. */
export const THEME_MODES: readonly { mode: ThemeMode; label: string }[] = [
  { mode: 'light', label: '浅色' },
  { mode: 'dark', label: '深色' },
  { mode: 'system', label: '跟随系统' },
];

const theme = createStoredChoice(
  'ui.theme_mode.v1',
  THEME_MODES.map(({ mode }) => mode),
  'light',
);

export const { hydrate: hydrateThemeMode, set: setThemeMode } = theme;

/**
 * The mode that the user has chosen. Only the settings show it: the app's colours are always the
 * same.
 */
export const useThemeMode = () => useSyncExternalStore(theme.subscribe, theme.get);
