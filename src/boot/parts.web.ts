import { nextTurn } from '@/platform/next-turn';

/**
 * Loads the largest parts of the app one by one, in an order in which each finds there what it needs.
 * At once they would hold the thread of a slow phone for over a second, and its page would seem dead.
 */
export async function loadParts(): Promise<void> {
  for (const load of PARTS) {
    load();
    await nextTurn();
  }
}

const PARTS = [
  () => {
    require('./crypto-polyfill');
    require('./relay-polyfills');
  },
  () => require('@/components/ui/app-text'),
  () => require('@/platform/input/keyboard-area'),
  () => require('@/navigation/root-stack'),
  () => require('@/services/relay/relay-service'),
  () => require('@/state/chats'),
  () => require('@/services/runtime/use-mobile-runtime'),
  () => require('@/app/_layout'),
  () => require('@/app/(tabs)/index'),
  () => require('@/app/(tabs)/contacts'),
  () => require('@/app/(tabs)/mine'),
];
