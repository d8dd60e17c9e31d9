import { createListeners } from '@/lib/listeners';

/**
 * Notifies listeners when a worker's file couldn't be loaded, for example because a new version of
 * the app has replaced it.
 */
export const lostWorkers = createListeners<[]>('[late-files] not heard:');
