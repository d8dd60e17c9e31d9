/** Every phone has a camera. */
export const hasCamera = async (): Promise<boolean> => true;

/**
 * Whether `takePicture` opens a camera. On computers, browsers would open their file dialog instead.
 */
export const HAS_CAMERA_APP: boolean = true;
