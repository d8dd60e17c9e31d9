import { Camera } from 'expo-camera';
import { PermissionsAndroid, Platform } from 'react-native';
import { untilInFront } from './until-in-front';

const FIRST_ANDROID_THAT_HIDES_HEADSETS = 31;

export interface Permission {
  granted: boolean;
  /** Whether the system would still ask the user. */
  canAskAgain: boolean;
  status: 'granted' | 'denied' | 'undetermined';
}

/** Shows nothing. */
export const getPermission = async (device: 'camera' | 'microphone'): Promise<Permission> =>
  toPermission(
    await (device === 'camera'
      ? Camera.getCameraPermissionsAsync()
      : Camera.getMicrophonePermissionsAsync()),
  );

/** Lets the system ask where it may. */
export async function requestPermission(device: 'camera' | 'microphone'): Promise<Permission> {
  // A call may be answered before the app has a screen. Without one, Android counts it as refused for good.
  if (Platform.OS === 'android') await untilInFront();
  return toPermission(
    await (device === 'camera'
      ? Camera.requestCameraPermissionsAsync()
      : Camera.requestMicrophonePermissionsAsync()),
  );
}

/** Whether sound may go to headsets without a cable. Android asks no more than twice in all. */
export async function requestHeadsets(): Promise<void> {
  const asks =
    Platform.OS === 'android' && Number(Platform.Version) >= FIRST_ANDROID_THAT_HIDES_HEADSETS;
  if (asks) await PermissionsAndroid.request(PermissionsAndroid.PERMISSIONS.BLUETOOTH_CONNECT);
}

/** Android also says "denied" of what was allowed only once. As long as it would ask, nobody has refused for good. */
const toPermission = ({ granted, canAskAgain, status }: Permission): Permission => ({
  granted,
  canAskAgain,
  status: status === 'denied' && canAskAgain ? 'undetermined' : status,
});
