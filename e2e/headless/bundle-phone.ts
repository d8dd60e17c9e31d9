import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));

/** This run's folder. It lies beside the packages that aren't bundled, so that they are found. */
const FOLDER = join(ROOT, `node_modules/.cache/phone-${process.pid}`);

/** Bundles the app's services into the program that each headless phone runs. Returns its path. */
export async function bundlePhone(): Promise<string> {
  process.once('exit', () => rmSync(FOLDER, { recursive: true, force: true }));
  await build({
    entryPoints: [fileURLToPath(new URL('phone.ts', import.meta.url))],
    outdir: FOLDER,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    format: 'esm',
    // With separate files, a headless phone loads only the code that it uses.
    splitting: true,
    platform: 'node',
    alias: { '@': join(ROOT, 'src') },
    resolveExtensions: ['.node.ts', '.ts', '.tsx', '.mjs', '.js', '.json'],
    // The first package is native code. The others exist only for phones, and are never loaded
    // here.
    external: ['better-sqlite3-multiple-ciphers', 'react-native', 'expo-*'],
    // Adds `require`, which some older packages in the bundle call to load Node's modules.
    banner: {
      js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
    },
    sourcemap: 'linked',
    logLevel: 'warning',
  });
  return join(FOLDER, 'phone.mjs');
}
