import type { ReactNode } from 'react';
import { SvgXml } from 'react-native-svg';

export interface SvgPictureProps {
  /** A complete SVG document. */
  xml: string;
  size: number;
}

export function SvgPicture({ xml, size }: SvgPictureProps): ReactNode {
  return <SvgXml xml={xml} height={size} width={size} />;
}
