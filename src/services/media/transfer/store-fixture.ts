import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';

type Answer = (request: IncomingMessage, response: ServerResponse) => void | Promise<void>;

/** A media store on a local port. `faults` replace its answers to the next requests. */
export async function playMediaStore() {
  const objects = new Map<string, Buffer>();
  const faults: Answer[] = [];
  const asked: string[] = [];

  const server = createServer(async (request, response) => {
    const key = request.url?.slice(1) ?? '';
    asked.push(`${request.method} ${key}`);
    const fault = faults.shift();
    if (fault) return fault(request, response);
    if (request.method === 'PUT') objects.set(key, await buffer(request));
    const object = objects.get(key);
    response.writeHead(object ? 200 : 404).end(request.method === 'GET' ? object : '');
  });
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };

  return {
    ...{ objects, faults, asked },
    presignMedia: async (key: string) => `http://127.0.0.1:${port}/${key}`,
    stop: () => {
      server.closeAllConnections();
      server.close();
    },
  };
}

export const refuses =
  (status: number): Answer =>
  async (request, response) => {
    await buffer(request);
    response.writeHead(status).end();
  };

export const breaksOff: Answer = (request, response) => {
  response.writeHead(200, { 'Content-Length': 1000 });
  response.write('a beginning', () => request.socket.destroy());
};
