import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

export async function resolve(specifier, context, nextResolve) {
  const found = await nextResolve(specifier, context);
  // A variant names the file that it adds to with its ending.
  if (!/\/src\/.*(?<!\.node)\.tsx?$/.test(found.url) || /\.tsx?$/.test(specifier)) return found;
  const variant = found.url.replace(/(\.tsx?)$/, '.node$1');
  return existsSync(fileURLToPath(variant)) ? { ...found, url: variant } : found;
}
