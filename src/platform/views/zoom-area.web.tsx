import { useEffect, useEffectEvent, useRef } from 'react';
import { StyleSheet, View, type ViewStyle } from 'react-native';
import {
  clampImageOffset,
  MIN_IMAGE_ZOOM,
  ZOOM_AT_REST,
  type Zoom,
  zoomImageAtFocal,
} from '@/lib/image-zoom';
import type * as Phones from './zoom-area';

interface Point {
  x: number;
  y: number;
}

const AT_REST: Zoom = { scale: MIN_IMAGE_ZOOM, offset: { x: 0, y: 0 } };

/**
 * The zoom per unit of the mouse wheel. Browsers report a pinch on a touchpad as a wheel with the
 * Ctrl key.
 */
const WHEEL_ZOOM = 0.002;
const TOUCHPAD_ZOOM = 0.01;

const FILL = { flex: 1 };

export const ZoomWindow: typeof Phones.ZoomWindow = ({ children }) => (
  <View style={FILL}>{children}</View>
);

export const ZoomArea: typeof Phones.ZoomArea = (props) => {
  const { viewport, content, active, zoomed, children } = props;
  const area = useRef<View>(null);
  const moved = useRef<View>(null);
  const zoom = useRef(AT_REST);

  // Changes the element directly, as rendering by React at every movement would be slow.
  function show(next: Zoom, transition = ''): void {
    zoom.current = next;
    const { style } = moved.current as unknown as HTMLElement;
    const { x, y } = next.offset;
    style.transition = transition;
    style.transform = next === AT_REST ? '' : `translate(${x}px, ${y}px) scale(${next.scale})`;
  }

  useEffect(() => {
    if (!active && zoom.current !== AT_REST) show(AT_REST);
  });

  const listen = useEffectEvent((element: HTMLElement) =>
    followGestures(element, {
      zoom: () => zoom.current,
      zoomTo: (start, scale, focal) =>
        show(zoomImageAtFocal(start, scale, focal, viewport, content)),
      moveTo: ({ x, y }) => {
        const { scale } = zoom.current;
        show({ scale, offset: clampImageOffset({ x, y }, scale, viewport, content) });
      },
      begin() {
        props.onZoomChange(true);
        props.onGesture?.(true);
      },
      end() {
        props.onGesture?.(false);
        const isAtRest = zoom.current.scale <= ZOOM_AT_REST;
        if (isAtRest) show(AT_REST, 'transform 0.2s');
        props.onZoomChange(!isAtRest);
      },
    }),
  );
  const canZoom = active && content.width > 0;
  const { width, height } = viewport;
  useEffect(
    () => (canZoom ? listen(area.current as unknown as HTMLElement) : undefined),
    [canZoom, width, height, content.width, content.height],
  );

  // While the picture isn't zoomed, one finger swipes to the next or previous picture.
  const touchAction = { touchAction: zoomed ? 'none' : 'pan-x' } as ViewStyle;
  return (
    <View ref={area} style={[viewport, touchAction, zoomed && styles.movable]}>
      <View ref={moved} style={StyleSheet.absoluteFill}>
        {children}
      </View>
    </View>
  );
};

interface Target {
  zoom(): Zoom;
  zoomTo(start: Zoom & { focal: Point }, scale: number, focal: Point): void;
  moveTo(offset: Point): void;
  begin(): void;
  end(): void;
}

/** Returns the function that removes the listeners. */
function followGestures(element: HTMLElement, target: Target): () => void {
  const { signal, abort } = stoppable();
  const fingers = new Map<number, Point>();
  let start = { ...target.zoom(), focal: { x: 0, y: 0 }, spread: 1 };
  let isPinching = false;

  const fromMiddle = ({ clientX, clientY }: MouseEvent): Point => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return { x: clientX - left - width / 2, y: clientY - top - height / 2 };
  };

  function measure() {
    const [a = { x: 0, y: 0 }, b = a] = fingers.values();
    const focal = { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
    return { focal, spread: Math.max(1, Math.hypot(a.x - b.x, a.y - b.y)) };
  }

  function restart(): void {
    start = { ...target.zoom(), ...measure() };
  }

  function onDown(event: PointerEvent): void {
    if (event.button !== 0 || fingers.size === 2) return;
    fingers.set(event.pointerId, fromMiddle(event));
    restart();
    if (fingers.size < 2) return;
    isPinching = true;
    target.begin();
  }

  function onMove(event: PointerEvent): void {
    if (!fingers.has(event.pointerId)) return;
    fingers.set(event.pointerId, fromMiddle(event));
    const { focal, spread } = measure();
    if (fingers.size === 2) {
      target.zoomTo(start, (start.scale * spread) / start.spread, focal);
    } else if (start.scale > ZOOM_AT_REST) {
      const { offset } = start;
      target.moveTo({
        x: offset.x + focal.x - start.focal.x,
        y: offset.y + focal.y - start.focal.y,
      });
    }
  }

  function onUp({ pointerId }: PointerEvent): void {
    if (!fingers.delete(pointerId)) return;
    if (isPinching) target.end();
    isPinching = false;
    restart();
  }

  function onWheel(event: WheelEvent): void {
    // Sideways scrolling leads to the next or previous picture.
    if (!event.ctrlKey && Math.abs(event.deltaX) >= Math.abs(event.deltaY)) return;
    event.preventDefault();
    const zoom = target.zoom();
    const strength = event.ctrlKey ? TOUCHPAD_ZOOM : WHEEL_ZOOM;
    const focal = fromMiddle(event);
    target.zoomTo({ ...zoom, focal }, zoom.scale * Math.exp(-event.deltaY * strength), focal);
    target.end();
  }

  // Keeps two fingers from scrolling or zooming the whole page.
  const keepFingers = (event: TouchEvent) => event.touches.length > 1 && event.preventDefault();
  const active = { passive: false, signal };
  element.addEventListener('touchstart', keepFingers, active);
  element.addEventListener('touchmove', keepFingers, active);
  element.addEventListener('wheel', onWheel, active);
  element.addEventListener('dragstart', (event) => event.preventDefault(), { signal });
  element.addEventListener('pointerdown', onDown, { signal });
  // These listeners are on the window, because the mouse may leave the picture while dragging it.
  for (const [name, listener] of [
    ['pointermove', onMove],
    ['pointerup', onUp],
    ['pointercancel', onUp],
  ] as const) {
    window.addEventListener(name, listener, { signal });
  }
  return abort;
}

function stoppable() {
  const controller = new AbortController();
  return { signal: controller.signal, abort: () => controller.abort() };
}

const styles = StyleSheet.create({ movable: { cursor: 'grab' } as unknown as ViewStyle });
