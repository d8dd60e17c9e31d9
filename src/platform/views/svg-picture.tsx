import type { ReactNode } from 'react';
import { SvgXml } from 'react-native-svg';

export interface SvgPictureProps {
  /** A whole SVG document. */
  xml: string;
  size: number;
}

export function SvgPicture({ xml, size }: SvgPictureProps): ReactNode {
  return <SvgXml xml={xml} height={size} width={size} />;
}
