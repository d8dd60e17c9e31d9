import { chooseFiles } from '@/platform/storage/browser-files';
import { addPickedFile } from '@/platform/storage/file-system.web';
import type * as Phones from './document-picker';

export const pickDocument: typeof Phones.pickDocument = async () => {
  const [file] = await chooseFiles({});
  if (!file) return null;
  const { name, size, type } = file;
  return { uri: addPickedFile(file), name, size, mimeType: type || null };
};
