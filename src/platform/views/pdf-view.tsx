import type { ReactNode } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import Pdf from 'react-native-pdf';

export interface PdfViewProps {
  uri: string;
  password?: string;
  onLoad(): void;
  /** It is damaged, or wants a password, or another one. */
  onFailure(failure: 'damaged' | 'password'): void;
  style?: StyleProp<ViewStyle>;
}

/** Whether the system shows PDFs itself. */
export const hasPdfView: boolean = true;

/** Shows all pages as wide as the view. Links in them lead nowhere. */
export const PdfView = ({
  uri,
  password = '',
  onLoad,
  onFailure,
  style,
}: PdfViewProps): ReactNode => (
  <Pdf
    source={{ uri }}
    password={password}
    spacing={12}
    fitPolicy={FIT_WIDTH}
    renderActivityIndicator={NOTHING}
    onLoadComplete={onLoad}
    onError={({ message }) => onFailure(message === PASSWORD_NEEDED ? 'password' : 'damaged')}
    style={style}
  />
);

const FIT_WIDTH = 0;

/** The package tells it only by this text. */
const PASSWORD_NEEDED = 'Password required or incorrect password.';

const NOTHING = () => <></>;
