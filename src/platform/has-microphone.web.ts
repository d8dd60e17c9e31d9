import type * as Phones from './has-microphone';
import { getPermission } from './permissions';

/** It runs on for a moment, so that whoever uses it next has it at once. */
const KEPT_MS = 1000;

/**
 * Many computers have none until a headset is plugged in. Others have one that another program holds or
 * the system blocks: only an attempt shows that nobody could be heard.
 */
export const hasMicrophone: typeof Phones.hasMicrophone = async () => {
  const { mediaDevices } = navigator;
  const { granted } = await getPermission('microphone');
  try {
    const devices = await mediaDevices.enumerateDevices();
    // An attempt would ask the user, who may have just refused.
    if (!granted && devices.some(({ kind }) => kind === 'audioinput')) return true;
    const stream = await mediaDevices.getUserMedia({ audio: true });
    setTimeout(() => {
      for (const track of stream.getTracks()) track.stop();
    }, KEPT_MS);
    return true;
  } catch (error) {
    // What the user has allowed only the system can refuse.
    return !granted && (error as DOMException).name === 'NotAllowedError';
  }
};
