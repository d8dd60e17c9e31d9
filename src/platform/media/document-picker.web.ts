import { chooseFiles, keepFile } from '@/platform/storage/browser-files';
import type * as Phones from './document-picker';

export const pickDocument: typeof Phones.pickDocument = async () => {
  const [file] = await chooseFiles({});
  if (!file) return null;
  const { name, size, type } = file;
  return { uri: await keepFile(file), name, size, mimeType: type || null };
};
