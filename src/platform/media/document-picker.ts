import { getDocumentAsync } from 'expo-document-picker';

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
  const { assets } = await getDocumentAsync({ copyToCacheDirectory: true });
  const [asset] = assets ?? [];
  if (!asset) return null;
  const { uri, name, size = null, mimeType = null } = asset;
  return { uri, name, size, mimeType };
}
