import { CameraView as ExpoCameraView } from 'expo-camera';
import type { ReactNode } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';

export interface CameraViewProps {
  facing: 'front' | 'back';
  /** Called for each QR code seen, again and again. Without it nothing is read. */
  onCode?: (text: string) => void;
  style?: StyleProp<ViewStyle>;
}

/** The live picture. Stays black when the camera can't start. */
export function CameraView({ facing, onCode, style }: CameraViewProps): ReactNode {
  return (
    <ExpoCameraView
      facing={facing}
      barcodeScannerSettings={{ barcodeTypes: ['qr'] }}
      onBarcodeScanned={onCode && (({ data }) => onCode(data))}
      style={style}
    />
  );
}

/** Whether there is `readCodeFromPicture`, for computers without a camera. */
export const canReadPictures: boolean = false;

/** Lets the user choose a picture. Null without a choice, empty when it shows no QR code. */
export const readCodeFromPicture = async (): Promise<string | null> => null;
