import type * as Phones from './permissions';

/**
 * Which of microphone and camera the user has allowed for this visit only. Firefox and Safari don't
 * report that.
 */
const allowed = new Set<string>();

export const getPermission: typeof Phones.getPermission = async (device) => {
  if (!navigator.mediaDevices) return toPermission('denied');
  // Asks the browser whether the page may use the camera or microphone. If the browser can't tell,
  // the state is "prompt", because it asks the user as soon as the page wants to use them.
  const name = device as PermissionName;
  const answer = await navigator.permissions?.query({ name }).catch(() => null);
  const state = answer?.state ?? 'prompt';
  return toPermission(state === 'prompt' && allowed.has(device) ? 'granted' : state);
};

export const requestPermission: typeof Phones.requestPermission = async (device) => {
  const known = await getPermission(device);
  if (!known.canAskAgain) return known;
  try {
    const stream = await navigator.mediaDevices.getUserMedia(
      device === 'camera' ? { video: true } : { audio: true },
    );
    for (const track of stream.getTracks()) track.stop();
    allowed.add(device);
    return toPermission('granted');
  } catch {
    // The user has refused, or the device is missing or in use.
    return { ...toPermission('denied'), canAskAgain: (await getPermission(device)).canAskAgain };
  }
};

/**
 * Does nothing. The browser plays through headphones by itself, so the page needs no permission.
 */
export const requestHeadsets: typeof Phones.requestHeadsets = async () => {};

const toPermission = (state: PermissionState): Phones.Permission => ({
  granted: state === 'granted',
  canAskAgain: state === 'prompt',
  status: state === 'prompt' ? 'undetermined' : state,
});
