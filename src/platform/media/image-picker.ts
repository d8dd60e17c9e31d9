import {
  type ImagePickerResult,
  launchCameraAsync,
  launchImageLibraryAsync,
  requestCameraPermissionsAsync,
} from 'expo-image-picker';

export interface PickedImage {
  uri: string;
  mimeType: string | null;
  width: number;
  height: number;
}

/** Lets the system ask where it has to. Browsers need no permission for their file dialog. */
export const mayTakePictures = async (): Promise<boolean> =>
  (await requestCameraPermissionsAsync()).granted;

/** Opens the phone's camera; in the browser a file dialog. `null` when cancelled. */
export const takePicture = async (options: { quality: number }): Promise<PickedImage | null> =>
  pickedImage(await launchCameraAsync({ mediaTypes: ['images'], quality: options.quality }));

/** Opens the system's own picker. `null` when cancelled. */
export const pickPicture = async (): Promise<PickedImage | null> =>
  pickedImage(await launchImageLibraryAsync({ mediaTypes: ['images'] }));

function pickedImage({ assets }: ImagePickerResult): PickedImage | null {
  const [asset] = assets ?? [];
  if (!asset) return null;
  const { uri, mimeType = null, width, height } = asset;
  return { uri, mimeType, width, height };
}
