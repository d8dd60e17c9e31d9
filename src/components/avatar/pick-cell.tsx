import { useEffect, useState } from 'react';
import { Animated, Pressable } from 'react-native';
import { NATIVE_DRIVER } from '@/platform/views/animation';
import { BuiltinAvatar } from './builtin-avatar';

const GROWN = 1.2;

interface Props {
  /** The avatar's name for screen readers. */
  label: string;
  xml: string;
  size: number;
  selected: boolean;
  onPress: () => void;
}

/**
 * One avatar in a list to choose from. The selected one is drawn larger and overlaps its
 * neighbours.
 */
export function PickCell({ label, xml, size, selected, onPress }: Props) {
  const [scale] = useState(() => new Animated.Value(selected ? GROWN : 1));

  useEffect(() => {
    Animated.spring(scale, {
      toValue: selected ? GROWN : 1,
      bounciness: 6,
      speed: 12,
      useNativeDriver: NATIVE_DRIVER,
    }).start();
  }, [scale, selected]);

  return (
    <Animated.View style={{ transform: [{ scale }], zIndex: selected ? 1 : 0 }}>
      <Pressable role="radio" aria-label={label} aria-checked={selected} onPress={onPress}>
        <BuiltinAvatar xml={xml} size={size} selected={selected} />
      </Pressable>
    </Animated.View>
  );
}
