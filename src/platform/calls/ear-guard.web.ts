import type * as Phones from './ear-guard';

export const guardEar: typeof Phones.guardEar = () => () => {};
