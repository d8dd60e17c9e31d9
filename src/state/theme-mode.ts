import { useSyncExternalStore } from 'react';
import { createStoredChoice } from './stored-choice';

export type ThemeMode = 'light' | 'dark' | 'system';

/** The labels are for translation. */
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

/** What was chosen. It changes no colours. */
export const useThemeMode = () => useSyncExternalStore(theme.subscribe, theme.get);
