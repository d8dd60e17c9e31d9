import { getDocumentAsync } from 'expo-document-picker';
import { Platform } from 'react-native';
import { fileSystem } from '@/platform/storage/file-system';

export interface PickedDocument {
  /**
   * On phones the address of a copy in the cache folder, in browsers that of the chosen file
   * itself.
   */
  uri: string;
  name: string;
  /** In bytes. `null` if the system doesn't tell. */
  size: number | null;
  mimeType: string | null;
}

/** Lets the user choose one file of any kind. `null` if the user cancels. */
export async function pickDocument(): Promise<PickedDocument | null> {
  const isAndroid = Platform.OS === 'android';
  const { assets } = await getDocumentAsync({ copyToCacheDirectory: !isAndroid });
  const [asset] = assets ?? [];
  if (!asset) return null;
  const { uri, name, size = null, mimeType = null } = asset;
  return { uri: isAndroid ? await copyOf(uri, name) : uri, name, size, mimeType };
}

/**
 * Copies a chosen file on Android. The picker could do that too, but would freeze the screen until
 * a file has arrived from the cloud.
 */
async function copyOf(uri: string, name: string): Promise<string> {
  const folder = `${fileSystem.cacheFolder}DocumentPicker/`;
  fileSystem.makeFolder(folder);
  const copy = `${folder}${crypto.randomUUID()}${/\.\w+$/.exec(name)?.[0] ?? ''}`;
  // `File.copy` isn't used here, because it creates an empty file if another app delivers the
  // content in pieces.
  const { default: files } = await import('react-native-blob-util');
  try {
    await files.fs.cp(uri, copy.slice('file://'.length));
  } catch (error) {
    // An incomplete copy of a film may have filled the phone's storage.
    fileSystem.remove(copy);
    throw error;
  }
  return copy;
}
