import type { View } from 'react-native';

/**
 * The `ref` of what lies behind a dialog: people at a keyboard go on from there, and are back where
 * they were once the dialog is gone. Phones do so by themselves.
 */
export const takeDialogFocus = (_behind: View | null): void => {};
