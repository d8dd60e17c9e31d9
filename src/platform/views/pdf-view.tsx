import type { ReactNode } from 'react';
import { Platform, type StyleProp, type ViewStyle } from 'react-native';
import Pdf from 'react-native-pdf';

export interface PdfViewProps {
  uri: string;
  password?: string;
  onLoad(): void;
  /** "password" means that a password is missing or wrong. */
  onFailure(failure: 'damaged' | 'password'): void;
  style?: StyleProp<ViewStyle>;
}

/** Whether the system shows PDFs itself. */
export const hasPdfView: boolean = true;

/** Shows all pages in the full width of the view. Links don't work. */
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
 * The PDF package decodes the address, and on iPhones it is decoded a second time: a file named
 * "50%.pdf" would crash the app. So "%" is encoded once more. On Android the package needs the
 * "file://", because it takes a path with a colon for another kind of address.
 */
function addressFor(uri: string): string {
  const encoded = uri.replaceAll('%', '%25');
  return Platform.OS === 'android' ? `file://${encoded}` : encoded;
}

const FIT_WIDTH = 0;

/** The package's error has no code, only this message. */
const PASSWORD_NEEDED = 'Password required or incorrect password.';

/**
 * Named in lower case, because the PDF package calls this as a function. The React Compiler would
 * take a capitalised one for a component.
 */
const nothing = () => <></>;
