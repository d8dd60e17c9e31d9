import { type ReactNode, useState } from 'react';
import { PanResponder, type StyleProp, View, type ViewStyle } from 'react-native';
import { useLasting } from '@/lib/use-lasting';

const FAR = 120;
/** The speed from which a flick closes the preview, in points per millisecond. */
const FAST = 0.8;

interface Props {
  enabled: boolean;
  onDismiss: () => void;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** The title of the sheet. Dragging or flicking it down closes the preview. */
export function PreviewTitle({ enabled, onDismiss, style, children }: Props) {
  const lasting = useLasting({ isEnabled: () => enabled, onDismiss });
  const [{ panHandlers }] = useState(() =>
    PanResponder.create({
      onStartShouldSetPanResponder: ({ nativeEvent }) =>
        lasting.isEnabled() && nativeEvent.touches.length <= 1,
      onPanResponderTerminationRequest: () => false,
      onPanResponderRelease: (_, { dx, dy, vy }) => {
        if (dy > Math.abs(dx) && (dy > FAR || vy > FAST)) lasting.onDismiss();
      },
    }),
  );
  return (
    <View {...panHandlers} style={style}>
      {children}
    </View>
  );
}
