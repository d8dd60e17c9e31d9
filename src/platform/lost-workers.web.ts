import { createListeners } from '@/lib/listeners';

/** Hears of each worker whose file could not be loaded, as after the app was renewed. */
export const lostWorkers = createListeners<[]>('[late-files] not heard:');
