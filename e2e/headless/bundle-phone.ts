import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));

/** One for each run, beside the packages that stay outside of it. */
const FOLDER = join(ROOT, `node_modules/.cache/phone-${process.pid}`);

/** Makes one program of the app's services, which each headless phone runs. Gives its path. */
export async function bundlePhone(): Promise<string> {
  process.once('exit', () => rmSync(FOLDER, { recursive: true, force: true }));
  await build({
    entryPoints: [fileURLToPath(new URL('phone.ts', import.meta.url))],
    outdir: FOLDER,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    format: 'esm',
    // What a phone doesn't use it doesn't load either.
    splitting: true,
    platform: 'node',
    alias: { '@': join(ROOT, 'src') },
    resolveExtensions: ['.node.ts', '.ts', '.tsx', '.mjs', '.js', '.json'],
    // The first is compiled, the others are for phones alone and nobody loads them here.
    external: ['better-sqlite3-multiple-ciphers', 'react-native', 'expo-*'],
    // Older packages among those in the bundle ask for Node's modules this way.
    banner: {
      js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
    },
    sourcemap: 'linked',
    logLevel: 'warning',
  });
  return join(FOLDER, 'phone.mjs');
}
