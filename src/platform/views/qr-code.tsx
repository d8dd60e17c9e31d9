import { type ReactNode, type Ref, useImperativeHandle, useRef } from 'react';
import type { ImageSourcePropType } from 'react-native';
import Svg, { Image, Path, Rect } from 'react-native-svg';
import { encode } from 'uqr';

export interface QrCodeHandle {
  /** A PNG in base64, without the prefix of a data address. `null` before the code is drawn. */
  toPng(): Promise<string | null>;
}

export interface QrCodeProps {
  text: string;
  /** In points, including the quiet zone. */
  size: number;
  /** The width of the empty border in points. 0 by default. */
  quietZone?: number;
  /** "M" by default. */
  errorLevel?: 'L' | 'M' | 'Q' | 'H';
  /** A picture in the middle of the code, on a square with the background colour. */
  logo?: { source: ImageSourcePropType; size: number; backgroundColor: string };
  ref?: Ref<QrCodeHandle>;
}

/** Draws a QR code in black on white. */
export function QrCode({
  text,
  size,
  quietZone = 0,
  errorLevel = 'M',
  logo,
  ref,
}: QrCodeProps): ReactNode {
  const drawn = useRef<Svg>(null);
  useImperativeHandle(ref, () => ({
    toPng: () =>
      new Promise((resolve) => {
        if (drawn.current) drawn.current.toDataURL(resolve);
        else resolve(null);
      }),
  }));

  // One unit of the drawing is one square of the code.
  const { data, size: modules } = encode(text, { ecc: errorLevel, border: 0 });
  const units = modules / (size - 2 * quietZone);
  const border = quietZone * units;
  const logoSide = (logo?.size ?? 0) * units;
  const square = (side: number) => ({
    x: (modules - side) / 2,
    y: (modules - side) / 2,
    width: side,
    height: side,
  });

  return (
    <Svg
      ref={drawn}
      width={size}
      height={size}
      viewBox={[-border, -border, size * units, size * units].join(' ')}
    >
      <Rect {...square(size * units)} fill="#FFFFFF" />
      <Path d={data.flatMap(rowPath).join('')} fill="#000000" />
      {logo && <Rect {...square(logoSide)} fill={logo.backgroundColor} />}
      {logo && <Image {...square(logoSide)} href={logo.source as never} />}
    </Svg>
  );
}

/**
 * Draws neighbouring squares as one line. With separate lines, gaps could be visible between them.
 */
const rowPath = (row: readonly boolean[], y: number): string[] =>
  [
    ...row
      .map((dark) => (dark ? '1' : '0'))
      .join('')
      .matchAll(/1+/g),
  ].map(({ index, 0: run }) => `M${index} ${y}h${run.length}v1h-${run.length}z`);
