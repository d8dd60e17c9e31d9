/**
 * Lets Node run the app's modules: if there is an `x.node.ts`, it is used instead of `x.ts`. Load
 * this file first, and then the app's modules with `import()`.
 */
import { register } from 'node:module';

register('./node-variants.hook.mjs', import.meta.url);
