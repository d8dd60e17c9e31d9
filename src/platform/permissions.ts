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

/** Reads the permission without asking the user. */
export const getPermission = async (device: 'camera' | 'microphone'): Promise<Permission> =>
  toPermission(
    await (device === 'camera'
      ? Camera.getCameraPermissionsAsync()
      : Camera.getMicrophonePermissionsAsync()),
  );

/** Asks the user for the permission, unless the system no longer shows the question. */
export async function requestPermission(device: 'camera' | 'microphone'): Promise<Permission> {
  // A call may be answered before the app has a screen. Without one, `expo-camera` would count the
  // request as refused for good on Android.
  if (Platform.OS === 'android') await untilInFront();
  return toPermission(
    await (device === 'camera'
      ? Camera.requestCameraPermissionsAsync()
      : Camera.requestMicrophonePermissionsAsync()),
  );
}

/** Asks for the permission to use Bluetooth headsets. Android shows this question at most twice. */
export async function requestHeadsets(): Promise<void> {
  const asks =
    Platform.OS === 'android' && Number(Platform.Version) >= FIRST_ANDROID_THAT_HIDES_HEADSETS;
  if (asks) await PermissionsAndroid.request(PermissionsAndroid.PERMISSIONS.BLUETOOTH_CONNECT);
}

/**
 * Android also reports "denied" if the user allowed access only once. As long as it would ask
 * again, the user hasn't refused for good.
 */
const toPermission = ({ granted, canAskAgain, status }: Permission): Permission => ({
  granted,
  canAskAgain,
  status: status === 'denied' && canAskAgain ? 'undetermined' : status,
});
