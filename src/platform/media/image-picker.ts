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

/**
 * Asks for the permission to use the camera if necessary. Browsers need none for their file dialog.
 */
export const mayTakePictures = async (): Promise<boolean> =>
  (await requestCameraPermissionsAsync()).granted;

/** Opens the phone's camera, if `HAS_CAMERA_APP` is true. `null` if the user cancels. */
export const takePicture = async (options: { quality: number }): Promise<PickedImage | null> =>
  pickedImage(await launchCameraAsync({ mediaTypes: ['images'], quality: options.quality }));

/** Opens the system's own picker. `null` if the user cancels. */
export const pickPicture = async (): Promise<PickedImage | null> =>
  pickedImage(await launchImageLibraryAsync({ mediaTypes: ['images'] }));

function pickedImage({ assets }: ImagePickerResult): PickedImage | null {
  const [asset] = assets ?? [];
  if (!asset) return null;
  const { uri, mimeType = null, width, height } = asset;
  return { uri, mimeType, width, height };
}
