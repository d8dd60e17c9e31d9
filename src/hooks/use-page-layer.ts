import { useRef } from 'react';
import type { View } from 'react-native';

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Finds where views are on a page. `layer` is the ref for the view that fills the page. */
export function usePageLayer() {
  const layer = useRef<View>(null);
  return {
    layer,

    /**
     * Calls `onFound` with a view's position in the layer that covers the page. Does nothing if the
     * view or the layer is gone.
     */
    locate(view: View | null, onFound: (box: Box) => void): void {
      layer.current?.measureInWindow((left, top) =>
        view?.measureInWindow((x, y, width, height) =>
          onFound({ x: x - left, y: y - top, width, height }),
        ),
      );
    },
  };
}
