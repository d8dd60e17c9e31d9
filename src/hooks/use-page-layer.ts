import { useRef } from 'react';
import type { View } from 'react-native';

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A layer that covers the whole page, and what stands where below it. */
export function usePageLayer() {
  const layer = useRef<View>(null);
  return {
    layer,

    /** Calls back with the place of a view in the layer, unless one of the two is gone. */
    locate(view: View | null, onFound: (box: Box) => void): void {
      layer.current?.measureInWindow((left, top) =>
        view?.measureInWindow((x, y, width, height) =>
          onFound({ x: x - left, y: y - top, width, height }),
        ),
      );
    },
  };
}
