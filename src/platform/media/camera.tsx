import { CameraView as ExpoCameraView } from 'expo-camera';
import type { ReactNode } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';

export interface CameraViewProps {
  facing: 'front' | 'back';
  /** Called repeatedly while a QR code is visible. Without this function no codes are read. */
  onCode?: (text: string) => void;
  /** Called when the camera has started, or when it can't, for example because there is none. */
  onStart?: (isRunning: boolean) => void;
  style?: StyleProp<ViewStyle>;
}

/** The camera's live picture. It stays black if the camera can't start. */
export function CameraView({ facing, onCode, onStart, style }: CameraViewProps): ReactNode {
  return (
    <ExpoCameraView
      facing={facing}
      barcodeScannerSettings={{ barcodeTypes: ['qr'] }}
      onBarcodeScanned={onCode && (({ data }) => onCode(data))}
      onCameraReady={() => onStart?.(true)}
      onMountError={() => onStart?.(false)}
      style={style}
    />
  );
}

/** Whether `readCodeFromPicture` works. Computers without a camera need it. */
export const canReadPictures: boolean = false;

/**
 * In browsers, lets the user choose a picture and reads its QR code: `null` if the user cancels,
 * empty if the picture has no code. Phones don't need this.
 */
export const readCodeFromPicture = async (): Promise<string | null> => null;
