/** Passes HTTP requests to the servers of the local network. Each has its own path prefix. */

import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import type { Endpoint, Entry, Reply, Request } from './endpoint.ts';
import { FormError, read } from './fields.ts';
import { Refusal } from './refusal.ts';
import { type Known, verify } from './verify.ts';

const JSON_LIMIT = 2 * 1024 * 1024;

export interface Call {
  method: string;
  /** The path without the server's prefix. */
  path: string;
  url: URL;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  /** Bytes and text are sent as they are, everything else as JSON. */
  body?: unknown;
}

export interface Server {
  /** The longest request body that the server accepts, in bytes. */
  limit?: number;
  answer(call: Call): Answer;
}

export type Endpoints = Readonly<Record<string, Entry>>;

/** The functions behind the endpoints. They receive only requests that keep to the contract. */
export type Handlers<E extends Endpoints> = {
  readonly [Path in keyof E]: (request: Request<E[Path]>, call: Call) => Reply<E[Path]>;
};

/**
 * Creates a server for these endpoints. It checks that requests and replies have the fields that
 * the endpoints define.
 */
export function jsonServer<E extends Endpoints>(
  endpoints: E,
  handlers: Handlers<E>,
  known: Known,
): Server {
  const paths = Object.keys(endpoints).map((path) => ({ path, form: formOf(path) }));
  return {
    answer(call) {
      const found = paths.find(({ form }) => form.test(call.path));
      const entry = found && endpoints[found.path];
      const handler = found && handlers[found.path];
      if (!entry || !handler) {
        throw new Refusal(404, 'ERR_NOT_FOUND', `there is no ${call.path}`);
      }

      const forms: readonly Endpoint[] = Array.isArray(entry) ? entry : [entry];
      if (!forms.some(({ method }) => method === call.method)) {
        throw new Refusal(405, 'ERR_BAD_METHOD', `${found.path} takes no ${call.method}`);
      }
      const request = call.method === 'GET' ? queryOf(call, found.form) : jsonOf(call.body);
      const body = handler(verify(entry, request, known) as never, call);
      checkReply(forms, body);
      return { body };
    },
  };
}

interface Ports {
  now(): number;
  /** Whether a test wants this request to fail. */
  refuses(path: string, body: Buffer): boolean;
  /** Returns the false answer that a test wants the server to give, or the true one. */
  falsify(path: string, body: Buffer, answer: Answer): Answer;
  /** Runs a request in a transaction, so that a failed one changes nothing. */
  atomic<T>(work: () => T): T;
}

/** Passes each request to the right server, and turns thrown errors into error replies. */
export const serveAll =
  (servers: Readonly<Record<string, Server>>, ports: Ports) =>
  async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    for (const [name, value] of Object.entries(EVERY_REPLY)) response.setHeader(name, value);
    let answer: Answer;
    try {
      answer = request.method === 'OPTIONS' ? PREFLIGHT : await route(servers, request, ports);
    } catch (error) {
      answer = refusalOf(error, request);
    }
    // The app sets its clock by this header.
    response.setHeader('Date', new Date(ports.now()).toUTCString());
    send(response, answer);
  };

const EVERY_REPLY = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Expose-Headers': 'Date',
  'Cache-Control': 'no-store',
};

const PREFLIGHT: Answer = {
  status: 204,
  headers: {
    'Access-Control-Allow-Methods': 'GET, POST, PUT',
    'Access-Control-Allow-Headers':
      'content-type, x-did, x-grant-sig, x-device-id, x-signer-pub, x-ts, x-upload-id, x-body-sha256, x-sig',
    'Access-Control-Max-Age': '7200',
  },
};

async function route(
  servers: Readonly<Record<string, Server>>,
  request: IncomingMessage,
  { atomic, refuses, falsify }: Ports,
): Promise<Answer> {
  const url = new URL(request.url ?? '/', `http://${request.headers.host ?? 'localhost'}`);
  // The app requests this address when a conversation opens, to have a connection to the media
  // rooms ready.
  if (url.pathname === '/') return { body: 'OK' };
  const prefix = Object.keys(servers).find((name) => url.pathname.startsWith(`/${name}/`));
  const server = prefix && servers[prefix];
  if (!server) throw new Refusal(404, 'ERR_NOT_FOUND', `nobody serves ${url.pathname}`);
  const { method = 'GET', headers } = request;
  const path = url.pathname.slice(prefix.length + 1);
  const body = await readBody(request, server.limit ?? JSON_LIMIT);
  if (refuses(url.pathname, body)) {
    throw new Refusal(503, 'ERR_UNAVAILABLE', 'a test has switched this off');
  }
  const answer = atomic(() => server.answer({ method, path, url, headers, body }));
  return falsify(url.pathname, body, answer);
}

async function readBody(request: IncomingMessage, limit: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  let length = 0;
  request.on('data', (part: Buffer) => {
    length += part.length;
    // The rest of a too long body is read and dropped, because a client that is cut off while
    // sending never sees the answer.
    if (length <= limit) parts.push(part);
  });
  await once(request, 'end');
  if (length > limit) {
    throw new Refusal(413, 'ERR_TOO_LARGE', `the body is longer than ${limit} bytes`);
  }
  return Buffer.concat(parts);
}

function jsonOf(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString());
  } catch {
    throw new Refusal(400, 'ERR_BAD_REQUEST', 'the body is not JSON');
  }
}

/** The query of a GET request, together with the parameters in its path. */
const queryOf = ({ url, path }: Call, form: RegExp) => ({
  ...Object.fromEntries(url.searchParams),
  ...form.exec(path)?.groups,
});

const formOf = (path: string) => new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`);

function checkReply(forms: readonly Endpoint[], reply: unknown): void {
  const wrong = forms.map((form) => {
    try {
      read(form.reply, reply);
      return '';
    } catch (error) {
      if (error instanceof FormError) return error.message;
      throw error;
    }
  });
  if (wrong.every(Boolean)) throw new Error(`a reply against the contract: ${wrong.join(', or ')}`);
}

function refusalOf(error: unknown, { method, url }: IncomingMessage): Answer {
  const refusal = error instanceof Refusal ? error : undefined;
  if (!refusal) console.error(`[local network] ${method} ${url}`, error);
  const { status, code, message } = refusal ?? {
    status: 500,
    code: 'ERR_INTERNAL',
    message: 'the local network failed, see its console',
  };
  return { status, body: { error: { code, message, trace_id: randomUUID() } } };
}

function send(response: ServerResponse, { status = 200, headers = {}, body }: Answer): void {
  const asIs = typeof body === 'string' || body instanceof Uint8Array;
  const content = asIs || body === undefined ? body : JSON.stringify(body);
  if (!asIs && body !== undefined) response.setHeader('Content-Type', 'application/json');
  for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
  response.statusCode = status;
  // `end` also sends the content's length, which it couldn't after a `writeHead`.
  response.end(content);
}
