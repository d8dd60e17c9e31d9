import type * as Phones from './was-reloaded';

const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];

export const wasReloaded: typeof Phones.wasReloaded = navigation?.type === 'reload';
