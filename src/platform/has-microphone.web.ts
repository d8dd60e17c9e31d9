import type * as Phones from './has-microphone';

/** Many computers have none until a headset is plugged in. It is listed whether it may be used or not. */
export const hasMicrophone: typeof Phones.hasMicrophone = async () => {
  const devices = await navigator.mediaDevices?.enumerateDevices();
  return devices?.some(({ kind }) => kind === 'audioinput') ?? false;
};
