import type * as Phones from './document-picker';

/** In Node no user can choose a file. */
export const pickDocument: typeof Phones.pickDocument = async () => null;
