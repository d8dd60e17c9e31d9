import { Paths } from 'expo-file-system';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';

/**
 * An iPhone that is restored from its own backup would get its keys back as they were then, and the
 * numbers of its messages with them: what is written next would take used ones, and nobody would see
 * it. Without its files it begins as a new device. Android's part is in `plugins/stay-on-phone.cjs`.
 */
async function keepOutOfBackups(): Promise<void> {
  const { default: files } = await import('react-native-blob-util');
  for (const { uri } of Paths.document.list()) {
    await files.ios.excludeFromBackupKey(uri.slice('file://'.length));
  }
}

// Backups are made while nobody uses the phone.
if (Platform.OS === 'ios') {
  appState.subscribe((state) => {
    if (state !== 'active') keepOutOfBackups().catch(logFailure('[boot] not kept out of backups:'));
  });
}
