import { fork } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BuildSettings } from '@/core/build-settings';
import type { commands } from './commands.ts';
import type { Answer, Message, PhoneEvent } from './messages.ts';

type Commands = typeof commands;
type Asked = {
  [Name in keyof Commands]: (
    ...args: Parameters<Commands[Name]>
  ) => Promise<Awaited<ReturnType<Commands[Name]>>>;
};

interface PhoneOptions {
  /** As `bundlePhone` made it. */
  program: string;
  config: BuildSettings;
}

export type HeadlessPhone = Awaited<ReturnType<typeof startPhone>>;

/** Starts a phone with nothing on it: a process with a folder, which does what `commands` names. */
export async function startPhone(options: PhoneOptions) {
  const folder = mkdtempSync(join(tmpdir(), 'phone-'));
  const events: PhoneEvent[] = [];
  const log: string[] = [];
  const start = () => startProcess(options, folder, events, log);

  let running = await start();
  const asked = running.commands.map((name) => [
    name,
    (...args: unknown[]) => running.ask(name, args),
  ]);
  return {
    ...(Object.fromEntries(asked) as Asked),
    /** What it has told by itself so far. */
    events,
    log,

    /** Ends the process on the spot, whatever it is doing. Nobody hears of its commands any more. */
    stop: () => running.stop(),
    /** Goes on with what the last process has stored. */
    async start(): Promise<void> {
      running = await start();
    },
    /** Stops it for good. */
    async remove(): Promise<void> {
      await running.stop();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

async function startProcess(
  { program, config }: PhoneOptions,
  folder: string,
  events: PhoneEvent[],
  log: string[],
) {
  const child = fork(program, {
    env: {
      ...process.env,
      MESSENGER_DATA: folder,
      EXPO_PUBLIC_MESSENGER_CONFIG: JSON.stringify(config),
    },
    execArgv: ['--enable-source-maps'],
    // Also bytes, dates and maps arrive as what they are.
    serialization: 'advanced',
    silent: true,
  });
  for (const output of [child.stdout, child.stderr]) {
    output?.on('data', (text) => log.push(String(text)));
  }

  const answers = new Map<number, (answer: Answer) => void>();
  let calls = 0;
  let isStopped = false;

  const ended = new Promise<void>((resolve) => child.once('close', () => resolve()));
  const crashed = new Promise<never>((_, reject) => {
    ended.then(() => isStopped || reject(new Error(`The phone has crashed:\n${log.join('')}`)));
  });
  crashed.catch(() => {});

  const started = new Promise<string[]>((resolve) => {
    child.on('message', (message: Message) => {
      if ('event' in message) events.push(message.event);
      else if ('commands' in message) resolve(message.commands);
      else answers.get(message.id)?.(message);
    });
  });

  return {
    commands: await Promise.race([started, crashed]),

    async ask(name: string, args: unknown[]): Promise<unknown> {
      if (isStopped) throw new Error(`${name}: the phone is off`);
      calls += 1;
      const id = calls;
      const answered = new Promise<Answer>((resolve) => answers.set(id, resolve));
      // When it doesn't arrive, the process has ended.
      child.send({ id, name, args }, () => {});
      const answer = await Promise.race([answered, crashed]);
      answers.delete(id);
      if ('error' in answer) throw Object.assign(new Error(), answer.error);
      return answer.result;
    },

    stop(): Promise<void> {
      isStopped = true;
      child.kill('SIGKILL');
      return ended;
    },
  };
}
