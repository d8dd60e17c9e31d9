import type { ReactNode } from 'react';
import { Platform, type StyleProp, type ViewStyle } from 'react-native';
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
    source={{ uri: addressFor(uri) }}
    password={password}
    spacing={12}
    fitPolicy={FIT_WIDTH}
    renderActivityIndicator={nothing}
    onLoadComplete={onLoad}
    onError={({ message }) => onFailure(message === PASSWORD_NEEDED ? 'password' : 'damaged')}
    style={style}
  />
);

/**
 * The package decodes what it is given. iPhones do so once more, and there a file named "50%.pdf" would
 * end the app; Android takes a path with a colon for an address, so it gets a whole one.
 */
function addressFor(uri: string): string {
  const encoded = uri.replaceAll('%', '%25');
  return Platform.OS === 'android' ? `file://${encoded}` : encoded;
}

const FIT_WIDTH = 0;

/** The package tells it only by this text. */
const PASSWORD_NEEDED = 'Password required or incorrect password.';

/** With a capital the React Compiler would take it for a component, which the package may not call. */
const nothing = () => <></>;
