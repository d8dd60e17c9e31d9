import { useState } from 'react';
import { Animated } from 'react-native';
import type * as Phones from './pull-bounce';

/** Browsers have a pull effect of their own where users expect one. */
export const HAS_CONVERSATION_PULL_BOUNCE: typeof Phones.HAS_CONVERSATION_PULL_BOUNCE = false;

const nothing = () => {};

export function useConversationPullBounce() {
  const [pull] = useState(() => new Animated.Value(0));
  return {
    pull,
    pullDragging: false,
    pan: undefined,
    nativeScroll: undefined,
    onScroll: nothing,
    setHorizontalSwipeActive: nothing,
  };
}

export const PullBounceList: typeof Phones.PullBounceList = ({ children }) => children;
