import { type ReactNode, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';

interface Props {
  children: ReactNode;
  style?: StyleProp<ViewStyle>;
  onHeight: (height: number) => void;
}

/**
 * A view that reports its height before it is first drawn. `onLayout` alone comes too late: the
 * views that make room for this one would jump.
 */
export function MeasuredView({ children, style, onHeight }: Props) {
  const box = useRef<View>(null);
  const report = useEffectEvent(onHeight);
  useLayoutEffect(() => {
    if (box.current) report(box.current.getBoundingClientRect().height);
  }, []);

  return (
    <View
      ref={box}
      onLayout={({ nativeEvent }) => onHeight(nativeEvent.layout.height)}
      style={style}
    >
      {children}
    </View>
  );
}
