import type * as Phones from './key-value';
import { createNodeTexts } from './node-texts';

export const keyValue: typeof Phones.keyValue = createNodeTexts('key-value');
