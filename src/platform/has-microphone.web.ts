import type * as Phones from './has-microphone';
import { getPermission } from './permissions';

/**
 * How long the microphone stays open after the check, so that a call or recording gets it at once.
 */
const KEPT_MS = 1000;

/**
 * Whether a microphone can be used. Only opening it shows whether another program uses it or the
 * system blocks it.
 */
export const hasMicrophone: typeof Phones.hasMicrophone = async () => {
  const { mediaDevices } = navigator;
  const { granted } = await getPermission('microphone');
  try {
    const devices = await mediaDevices.enumerateDevices();
    // Without the permission, it is enough that a microphone is listed. Opening it would make the
    // browser ask the user, who may have just refused.
    if (!granted && devices.some(({ kind }) => kind === 'audioinput')) return true;
    const stream = await mediaDevices.getUserMedia({ audio: true });
    setTimeout(() => {
      for (const track of stream.getTracks()) track.stop();
    }, KEPT_MS);
    return true;
  } catch (error) {
    // Without the permission, this error only means that the user hasn't allowed the microphone
    // yet. With the permission, it means that the system blocks the microphone.
    return !granted && (error as DOMException).name === 'NotAllowedError';
  }
};
