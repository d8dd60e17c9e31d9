import { existsSync } from 'node:fs';

const SOURCE = new URL('../src/', import.meta.url).href;

export function resolve(specifier, context, nextResolve) {
  if (!/^(?:@|\.\.?)\//.test(specifier)) return nextResolve(specifier, context);
  // An import with a file ending means exactly that file. A `.node.ts` file uses this to import the
  // module that it replaces.
  const variant = new URL(`${specifier.replace(/^@\//, SOURCE)}.node.ts`, context.parentURL);
  return nextResolve(existsSync(variant) ? variant.href : specifier, context);
}
