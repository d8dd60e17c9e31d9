import { isAvailableAsync, shareAsync } from 'expo-sharing';

export interface ShareOptions {
  title: string;
  mimeType: string;
  /** For iPhones, such as "public.json". */
  typeIdentifier?: string;
}

export const canShareFiles = (): Promise<boolean> => isAvailableAsync();

/** Settles when the sheet is closed. In browsers without one, the file is downloaded. */
export function shareFile(uri: string, options: ShareOptions): Promise<void> {
  const { title, mimeType, typeIdentifier } = options;
  return shareAsync(uri, { dialogTitle: title, mimeType, UTI: typeIdentifier });
}
