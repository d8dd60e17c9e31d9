import { Paths } from 'expo-file-system';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';

/**
 * Excludes the app's files from an iPhone's backup. A restored backup would contain old keys and
 * old message numbers. New messages would use these numbers again, and nobody would see them.
 * Without the files, a restored phone starts as a new device. For Android see
 * `plugins/stay-on-phone.cjs`.
 */
async function keepOutOfBackups(): Promise<void> {
  const { default: files } = await import('react-native-blob-util');
  for (const { uri } of Paths.document.list()) {
    await files.ios.excludeFromBackupKey(uri.slice('file://'.length));
  }
}

// Backups are made while the phone isn't in use, so it is enough to exclude the app's files from
// them when the app leaves the screen.
if (Platform.OS === 'ios') {
  appState.subscribe((state) => {
    if (state !== 'active') keepOutOfBackups().catch(logFailure('[boot] not kept out of backups:'));
  });
}
