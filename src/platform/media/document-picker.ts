import { getDocumentAsync } from 'expo-document-picker';
import { Platform } from 'react-native';
import { fileSystem } from '@/platform/storage/file-system';

export interface PickedDocument {
  /** A copy in the cache folder. */
  uri: string;
  name: string;
  /** Bytes, where the system tells. */
  size: number | null;
  mimeType: string | null;
}

/** Lets the user choose any one file. `null` when cancelled. */
export async function pickDocument(): Promise<PickedDocument | null> {
  const isAndroid = Platform.OS === 'android';
  const { assets } = await getDocumentAsync({ copyToCacheDirectory: !isAndroid });
  const [asset] = assets ?? [];
  if (!asset) return null;
  const { uri, name, size = null, mimeType = null } = asset;
  return { uri: isAndroid ? await copyOf(uri, name) : uri, name, size, mimeType };
}

/** The picker's own copy would stop Android's screen for as long as a file takes to come from the cloud. */
async function copyOf(uri: string, name: string): Promise<string> {
  const folder = `${fileSystem.cacheFolder}DocumentPicker/`;
  fileSystem.makeFolder(folder);
  const copy = `${folder}${crypto.randomUUID()}${/\.\w+$/.exec(name)?.[0] ?? ''}`;
  // `File.copy` makes an empty file of what other apps hand over piece by piece.
  const { default: files } = await import('react-native-blob-util');
  try {
    await files.fs.cp(uri, copy.slice('file://'.length));
  } catch (error) {
    // What came of a film may have taken all the space there is.
    fileSystem.remove(copy);
    throw error;
  }
  return copy;
}
