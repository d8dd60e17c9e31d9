import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

export async function resolve(specifier, context, nextResolve) {
  const found = await nextResolve(specifier, context);
  // An import with a file ending means exactly that file. A `.node.ts` file uses this to import the
  // module that it replaces.
  if (!/\/src\/.*(?<!\.node)\.tsx?$/.test(found.url) || /\.tsx?$/.test(specifier)) return found;
  const variant = found.url.replace(/(\.tsx?)$/, '.node$1');
  return existsSync(fileURLToPath(variant)) ? { ...found, url: variant } : found;
}
