import type * as Phones from './document-picker';

/** Nobody is there who could choose a file. */
export const pickDocument: typeof Phones.pickDocument = async () => null;
