import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, posix } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { type Listening, listenOnLoopback } from './loopback.ts';
import { APP_ORIGIN } from './settings.ts';

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};
const WORTH_COMPRESSING = /^text|json|svg|wasm|ttf/;
const NAMED_AFTER_CONTENT = /[.-][0-9a-f]{32}\.\w+$/;

export interface WebApp {
  /** The folder of the built app, as written by `expo export --platform web`. */
  folder: string;
  /** The app's configuration. It is written into the page, where the app finds it at its start. */
  config: object;
  /** The port. By default a free one is chosen. */
  port?: number;
}

/**
 * Serves the built web app. It connects to a local network whose configuration wasn't known when
 * the app was built.
 */
export async function serveWebApp({ folder, config, port }: WebApp): Promise<Listening> {
  const compressed = new Map<string, Promise<Buffer>>();

  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const path = pathOf(request);
    const found = await find(folder, path);
    if (!found) {
      response.writeHead(404, { 'Content-Type': 'text/plain' }).end('There is no such file.');
      return;
    }
    const { file, version } = found;
    const type = TYPES[extname(file)] ?? 'application/octet-stream';
    const isPage = type.startsWith('text/html');
    response.setHeader('Content-Type', type);
    response.setHeader('Cache-Control', cacheControl(path, file));
    if (!isPage) {
      response.setHeader('ETag', version);
      if (request.headers['if-none-match'] === version) {
        response.writeHead(304).end();
        return;
      }
    }
    const read = async () => (isPage ? withConfig(await readFile(file), config) : readFile(file));
    response.end(await pack(await read()));

    async function pack(content: Buffer): Promise<Buffer | undefined> {
      let body = content;
      if (WORTH_COMPRESSING.test(type)) {
        response.setHeader('Vary', 'Accept-Encoding');
        if (/\bgzip\b/.test(String(request.headers['accept-encoding']))) {
          response.setHeader('Content-Encoding', 'gzip');
          const key = `${file} ${version}`;
          const known = compressed.get(key) ?? promisify(gzip)(content);
          compressed.set(key, known);
          body = await known;
        }
      }
      response.setHeader('Content-Length', body.length);
      return request.method === 'HEAD' ? undefined : body;
    }
  };

  return listenOnLoopback((request, response) => {
    answer(request, response).catch((error) => {
      console.error('[web app]', request.url, error);
      response.writeHead(500).end();
    });
  }, port);
}

function cacheControl(path: string, file: string): string {
  if (NAMED_AFTER_CONTENT.test(file)) return 'public, max-age=31536000, immutable';
  // A browser may ask for a font again when the first text needs it, although the page has already
  // loaded it. Until the answer arrives, the text would be shown in another font.
  if (path.startsWith('/fonts/')) return 'public, max-age=3600';
  return 'no-cache';
}

function pathOf({ url = '/' }: IncomingMessage): string {
  try {
    const path = decodeURIComponent(new URL(url, 'http://localhost').pathname);
    // Windows takes backslashes for slashes. Unless they are replaced before `normalize` removes
    // each "..", a path can lead out of the app's folder.
    return posix.normalize(path.replaceAll('\\', '/'));
  } catch {
    return '/';
  }
}

/** Returns the file at a path or, for one of the app's own routes, the page itself. */
async function find(folder: string, path: string) {
  const file = join(folder, path);
  const { isFile, version } = await look(file);
  if (isFile) return { file, version };
  // Inside an existing folder, the path belongs to a missing file and not to a page of the app.
  // That must give an error: `index.html` in its place would only hide the problem.
  const [top = ''] = path.split('/').filter(Boolean);
  if (top && (await look(join(folder, top))).exists) return undefined;
  const page = join(folder, 'index.html');
  return { file: page, version: (await look(page)).version };
}

async function look(file: string) {
  const found = await stat(file).catch(() => undefined);
  return {
    exists: found !== undefined,
    isFile: found?.isFile() ?? false,
    version: `"${found?.size}-${found?.mtimeMs}"`,
  };
}

function withConfig(page: Buffer, config: object): Buffer {
  const json = JSON.stringify(config).replaceAll('<', '\\u003c');
  const origin = JSON.stringify(APP_ORIGIN);
  const script = `<script>globalThis.messengerConfig=JSON.parse(JSON.stringify(${json}).replaceAll(${origin},location.origin))</script>`;
  return Buffer.from(page.toString().replace(/<head[^>]*>/, (head) => head + script));
}
