import { nextTurn } from '@/platform/next-turn';

/**
 * Loads the largest parts of the app one by one. The order makes sure that each part finds what it
 * needs. Loading them all at once would block a slow phone for more than a second.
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
