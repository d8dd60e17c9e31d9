import type { FunctionComponent, RefAttributes } from 'react';
import { Pressable as PressableBase, type PressableProps, type View } from 'react-native';

export const Pressable: FunctionComponent<PressableProps & RefAttributes<View>> = PressableBase;
