import { existsSync } from 'node:fs';

export function resolve(specifier, context, nextResolve) {
  if (!/^(?:@|\.\.?)\//.test(specifier)) return nextResolve(specifier, context);
  // An import with a file ending means exactly that file. A `.node.ts` file uses this to import the
  // module that it replaces.
  const variant = specifier.startsWith('@/')
    ? new URL(`../src/${specifier.slice(2)}.node.ts`, import.meta.url)
    : new URL(`${specifier}.node.ts`, context.parentURL);
  return nextResolve(existsSync(variant) ? variant.href : specifier, context);
}
