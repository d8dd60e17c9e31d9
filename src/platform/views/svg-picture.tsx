import type { ReactNode } from 'react';
import { type JsxAST, parse, SvgAst } from 'react-native-svg';

export interface SvgPictureProps {
  /** A complete SVG document. */
  xml: string;
  size: number;
}

export function SvgPicture({ xml, size }: SvgPictureProps): ReactNode {
  return <SvgAst ast={drawingOf(xml)} override={{ height: size, width: size }} />;
}

/**
 * The app's own drawings, by their documents. Reading one takes as long as showing it, and lists of
 * people show the same few in each row.
 */
const drawings = new Map<string, JsxAST | null>();

function drawingOf(xml: string): JsxAST | null {
  const drawing = drawings.get(xml) ?? parse(xml);
  drawings.set(xml, drawing);
  return drawing;
}
