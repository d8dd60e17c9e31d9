import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { findPort } from '../localnet/loopback.ts';
import { type LocalNetwork, startLocalNetwork } from '../localnet/network.ts';
import { APP_ORIGIN, settingsForPhones } from '../localnet/settings.ts';
import { serveWebApp } from '../localnet/web-app.ts';
import { buildWebApp, EXPO, QUIET, ROOT } from './build-web-app.ts';

// Debug builds of the phone apps look for their bundler at 8081, so that port stays free.
const PORTS = { app: 8082, http: 8640, relay: 8645 };
const FILE = fileURLToPath(new URL('../.localnet/network.db', import.meta.url));
const PHONE_SETTINGS = '.localnet/phone.json';

/**
 * Keeps the bundler from fetching a debugger, opening a browser and announcing itself in the local
 * network.
 */
const ALONE = { EXPO_UNSTABLE_HEADLESS: '1', BROWSER: 'none' };

interface Running {
  stop(): Promise<void>;
}

export async function runApp({ isDevelopment }: { isDevelopment: boolean }): Promise<void> {
  const network = await startLocalNetwork({
    ports: {
      http: await portFor('the servers', PORTS.http),
      relay: await portFor('the relay', PORTS.relay),
    },
    file: FILE,
  });
  const running: Running[] = [network];
  stopOnSignal(running);
  const { config } = network;
  // While the app is built, another program could take a port that was chosen before.
  const folder = isDevelopment ? undefined : await buildWebApp();
  const port = await portFor('the app', PORTS.app);
  running.unshift(await (folder ? serveWebApp({ folder, config, port }) : develop(network, port)));
  const otherPort = await portFor('phone C', port + 1);
  running.unshift(await serveAgain(port, otherPort));
  console.log(`
The app runs, with a network of its own on this machine. Three phones with separate storage:

  phone A   http://localhost:${port}
  phone B   http://127.0.0.1:${port}
  phone C   http://localhost:${otherPort}

What the servers know is kept in .localnet. Ctrl-C stops everything.

A connected Android phone or a running emulator comes in as well, in another terminal:

  ${await commandsForPhones(network)}

So does the iPhone simulator, if Xcode has a development certificate. It takes only the last line,
with "run:ios" at its end.
`);
}

/**
 * The commands that connect a phone to this network. Android's tool `adb` forwards the ports, so
 * that the phone finds the servers under its own address.
 */
async function commandsForPhones({ config }: LocalNetwork): Promise<string> {
  const settings = JSON.stringify(settingsForPhones(config));
  await writeFile(join(ROOT, PHONE_SETTINGS), settings);
  const ports = new Set(
    [...settings.matchAll(/(?:localhost|127\.0\.0\.1)(?::|\/tcp\/)(\d+)/g)].map(([, port]) => port),
  );
  return [
    ...[...ports].map((port) => `adb reverse tcp:${port} tcp:${port}`),
    `EXPO_PUBLIC_MESSENGER_CONFIG="$(cat ${PHONE_SETTINGS})" npx expo run:android`,
  ].join('\n  ');
}

/** Serves the same app on a second port, where the browser's storage is that of another phone. */
async function serveAgain(port: number, otherPort: number): Promise<Running> {
  const server = createServer((browser) => {
    const app = connect(port, '127.0.0.1');
    browser.on('error', () => app.destroy()).pipe(app);
    app.on('error', () => browser.destroy()).pipe(browser);
  });
  await once(server.listen(otherPort, '127.0.0.1'), 'listening');
  return { stop: async () => void server.close() };
}

/** Starts the bundler, which serves the app and reloads it when a source file changes. */
export async function develop(
  { config }: Pick<LocalNetwork, 'config'>,
  port: number,
): Promise<Running> {
  const settings = JSON.stringify(config).replaceAll(APP_ORIGIN, `http://localhost:${port}`);
  const expo = spawn(
    process.execPath,
    [EXPO, 'start', '--web', '--localhost', '--port', String(port)],
    {
      cwd: ROOT,
      env: { ...process.env, ...QUIET, ...ALONE, EXPO_PUBLIC_MESSENGER_CONFIG: settings },
      stdio: 'inherit',
    },
  );
  const ended = once(expo, 'exit');
  // The bundler must stop even if this process crashes.
  process.once('exit', () => expo.kill());
  const answers = () =>
    fetch(`http://localhost:${port}/status`).then(
      () => true,
      () => false,
    );
  while (!(await Promise.race([answers(), ended]))) await setTimeout(200);
  if (expo.exitCode !== null) throw new Error('The bundler ended by itself.');
  return {
    async stop() {
      expo.kill();
      await ended;
    },
  };
}

async function portFor(what: string, preferred: number): Promise<number> {
  const port = await findPort(preferred);
  if (port !== preferred) console.log(`Port ${preferred} is taken, so ${what} took ${port}.`);
  return port;
}

function stopOnSignal(running: Running[]): void {
  let isStopping = false;
  const stop = async () => {
    // A second signal stops the process at once.
    if (isStopping) process.exit(1);
    isStopping = true;
    for (const part of running) await part.stop();
    process.exit(0);
  };
  process.on('SIGINT', stop);
  process.on('SIGTERM', stop);
}
