import { Camera } from 'expo-camera';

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
export const requestPermission = async (device: 'camera' | 'microphone'): Promise<Permission> =>
  toPermission(
    await (device === 'camera'
      ? Camera.requestCameraPermissionsAsync()
      : Camera.requestMicrophonePermissionsAsync()),
  );

const toPermission = ({ granted, canAskAgain, status }: Permission): Permission => ({
  granted,
  canAskAgain,
  status,
});
