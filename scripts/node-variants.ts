/**
 * Lets Node run the app's modules: where there is an `x.node.ts`, it takes the place of `x.ts`.
 * Load this first, and what needs it by `import()`.
 */
import { register } from 'node:module';

register('./node-variants.hook.mjs', import.meta.url);
