import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { type Listening, listenOnLoopback } from '../../localnet/loopback.ts';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
const WORKER = 'sfu-media.worker';

export const MEDIA_ARGS = [
  '--use-fake-device-for-media-stream=fps=10',
  // Lets a machine without any network connect to itself. By default the browser wouldn't even try.
  '--allow-loopback-in-peer-connection',
];

/** Serves a page that runs one script, with the browser's variants of the `platform` modules. */
export async function servePage(script: string): Promise<Listening> {
  const { outputFiles } = await build({
    entryPoints: { page: script, [WORKER]: `${ROOT}/src/platform/calls/${WORKER}.ts` },
    bundle: true,
    format: 'esm',
    outdir: '/',
    write: false,
    alias: { '@': `${ROOT}/src`, 'react-native': 'react-native-web' },
    resolveExtensions: ['.web.tsx', '.web.ts', '.tsx', '.ts', '.mjs', '.js', '.json'],
    define: { 'process.env': '{}', global: 'globalThis', __DEV__: 'false' },
  });
  return listenOnLoopback(({ url }, response) => {
    const file = outputFiles.find(({ path }) => path.endsWith(`${url?.slice(1)}.js`));
    response.setHeader('Content-Type', url === '/' ? 'text/html' : 'text/javascript');
    response.end(url === '/' ? '<script type="module" src="page"></script>' : file?.contents);
  });
}
