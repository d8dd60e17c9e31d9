import type * as Phones from './has-microphone';

/**
 * Many computers have none until a headset is plugged in. Browsers may hide what there is: only an attempt
 * shows that nobody could be heard.
 */
export const hasMicrophone: typeof Phones.hasMicrophone = async () => {
  const { mediaDevices } = navigator;
  try {
    const devices = await mediaDevices.enumerateDevices();
    if (devices.some(({ kind }) => kind === 'audioinput')) return true;
    const stream = await mediaDevices.getUserMedia({ audio: true });
    for (const track of stream.getTracks()) track.stop();
    return true;
  } catch (error) {
    // Refused: there may be one.
    return (error as DOMException).name === 'NotAllowedError';
  }
};
