/**
 * Lets Node run the app's modules: if there is an `x.node.ts`, it is used instead of `x.ts`. Load
 * this file first, and then the app's modules with `import()`.
 */
import * as modules from 'node:module';
import * as hook from './node-variants.hook.mjs';

// Node 18 would only say that it can't find a folder of the app.
if (Number.parseInt(process.versions.node, 10) < 20) {
  console.error(`The app needs Node 20.19 or newer, and this is Node ${process.versions.node}.`);
  process.exit(1);
}

// Node 20 lacks `registerHooks`, and newer versions warn about `register`.
if ('registerHooks' in modules) (modules.registerHooks as (added: typeof hook) => void)(hook);
else modules.register('./node-variants.hook.mjs', import.meta.url);
