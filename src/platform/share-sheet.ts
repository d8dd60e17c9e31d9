import { isAvailableAsync, shareAsync } from 'expo-sharing';

export interface ShareOptions {
  title: string;
  mimeType: string;
  /** The file's type for iPhones, such as "public.json". */
  typeIdentifier?: string;
}

export const canShareFiles = (): Promise<boolean> => isAvailableAsync();

/** Resolves when the share sheet is closed. Browsers may download the file instead. */
export function shareFile(uri: string, options: ShareOptions): Promise<void> {
  const { title, mimeType, typeIdentifier } = options;
  return shareAsync(uri, { dialogTitle: title, mimeType, UTI: typeIdentifier });
}
