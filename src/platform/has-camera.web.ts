import type * as Phones from './has-camera';

/**
 * Many computers have no camera. Browsers may hide the list of devices until the user allows
 * access, so this may have to open the camera.
 */
export const hasCamera: typeof Phones.hasCamera = async () => {
  const { mediaDevices } = navigator;
  try {
    const devices = await mediaDevices.enumerateDevices();
    if (devices.some(({ kind }) => kind === 'videoinput')) return true;
    const stream = await mediaDevices.getUserMedia({ video: true });
    for (const track of stream.getTracks()) track.stop();
    return true;
  } catch (error) {
    return (error as DOMException).name !== 'NotFoundError';
  }
};

// Only browsers that can open a camera for a file's input know this property.
export const HAS_CAMERA_APP: typeof Phones.HAS_CAMERA_APP = 'capture' in HTMLInputElement.prototype;
