import { chooseFiles } from '@/platform/storage/browser-files';
import { addPickedFile } from '@/platform/storage/file-system.web';
import type * as Phones from './image-picker';
import { measureMedia } from './measure-media';

export const mayTakePictures: typeof Phones.mayTakePictures = async () => true;

export const takePicture: typeof Phones.takePicture = () => pickImage({ camera: true });

export const pickPicture: typeof Phones.pickPicture = () => pickImage({});

async function pickImage(options: { camera?: boolean }): Promise<Phones.PickedImage | null> {
  const [file] = await chooseFiles({ accept: 'image/*', ...options });
  if (!file) return null;
  const { width, height } = await measureMedia(file);
  return { uri: addPickedFile(file), mimeType: file.type || null, width, height };
}
