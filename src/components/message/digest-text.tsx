import type { StyleProp, TextStyle } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { MiddleCutText } from '@/components/ui/middle-cut-text';
import { cutText } from '@/lib/cut-text';

/** The longest text that is drawn, in UTF-16 units. No screen shows more in one line. */
const SHOWN_MAX = 200;

interface Props {
  /**
   * Whether the text is the name of a file. Such names often differ only at their ends, so long
   * ones are cut in the middle.
   */
  isFile: boolean;
  style: StyleProp<TextStyle>;
  children: string;
}

/** One line that stands for a message, for example in the chat list. */
export const DigestText = ({ isFile, style, children }: Props) =>
  isFile ? (
    <MiddleCutText style={style}>{children}</MiddleCutText>
  ) : (
    <AppText raw numberOfLines={1} style={style}>
      {cutText(children, SHOWN_MAX)}
    </AppText>
  );
