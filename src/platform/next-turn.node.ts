import { setImmediate } from 'node:timers/promises';
import type * as Phones from './next-turn';

export const nextTurn: typeof Phones.nextTurn = () => setImmediate();
