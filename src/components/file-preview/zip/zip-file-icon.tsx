import Svg, { Path, Rect } from 'react-native-svg';
import { C } from '@/theme/tokens';

const SHEET = 'M11 1H62L89 28V107A10 10 0 0 1 79 117H11A10 10 0 0 1 1 107V11A10 10 0 0 1 11 1Z';
const FOLD = 'M62 1L89 28H70A8 8 0 0 1 62 20Z';

/** The zipper's ten teeth, alternately left and right. */
const TEETH = Array.from({ length: 10 }, (_, at) => `M${at % 2 ? 45 : 38} ${9 + at * 5}h7v3h-7z`);

/** The icon of an archive or, without the zipper, of a file that has no preview. */
export const ZipFileIcon = ({ zipper = true }: { zipper?: boolean }) => (
  <Svg width={90} height={118} viewBox="0 0 90 118">
    <Path d={SHEET} fill={C.white} stroke={C.divider} strokeWidth={2} />
    <Path d={FOLD} fill={C.dividerAlt} />
    {zipper && (
      <>
        <Path d={TEETH.join('')} fill={C.textTertiary} />
        <Rect
          {...{ x: 38.5, y: 62, width: 13, height: 20, rx: 4 }}
          fill="none"
          stroke={C.textTertiary}
          strokeWidth={2.5}
        />
      </>
    )}
  </Svg>
);
