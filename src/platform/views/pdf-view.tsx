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

/** False in browsers, where `PdfView` shows nothing. */
export const hasPdfView: boolean = true;

/** Shows all pages in the full width of the view. Only links within the PDF work. */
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
 * The PDF package removes one "file://" from the address and decodes it. Then it is decoded a
 * second time: on iPhones, a file named "50%.pdf" would crash the app. So "%" is encoded once more.
 * On Android a "file://" has to remain, because the package takes a path with a colon for another
 * kind of address.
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
