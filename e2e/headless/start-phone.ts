import { fork } from 'node:child_process';
import { closeSync, cpSync, mkdtempSync, openSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import SqliteFile from 'better-sqlite3-multiple-ciphers';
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
  /** The path of the program that `bundlePhone` made. */
  program: string;
  config: BuildSettings;
}

const LOG = 'log';

const readLog = (folder: string): string => readFileSync(join(folder, LOG), 'utf8');

export type HeadlessPhone = Awaited<ReturnType<typeof startPhone>>;

/**
 * Starts an empty phone: a process with a folder, which carries out the commands from
 * `commands.ts`.
 */
export async function startPhone(options: PhoneOptions) {
  const folder = mkdtempSync(join(tmpdir(), 'phone-'));
  const events: PhoneEvent[] = [];
  const start = (isHidden = false) => startProcess(options, folder, events, isHidden);

  let running = await start();
  const asked = running.commands.map((name) => [
    name,
    (...args: unknown[]) => running.ask(name, args),
  ]);
  return {
    ...(Object.fromEntries(asked) as Asked),
    /** The events that the phone has reported so far. */
    events,
    /** The log of all processes of this phone. */
    log: () => readLog(folder),

    /** Kills the process at once. Commands that are still running never get an answer. */
    stop: () => running.stop(),
    /**
     * Kills the process just before this write to the phone's storage, counted from 1. With
     * `owner`, the hex digits of a DID, only writes count whose keys contain these digits.
     */
    stopAtWrite: (writes: number, owner?: string) => running.stopAt('stopAtWrite', writes, owner),
    /**
     * Kills the phone's process as soon as a server has carried out its request to this path that has
     * this text.
     */
    stopAtAnswer: (path: string, text: string) => running.stopAt('stopAtAnswer', path, text),
    /** Pauses the process, like an app in the background. Call the result to continue it. */
    freeze: () => running.freeze(),
    /** Resolves when the process has ended. */
    get ended(): Promise<void> {
      return running.ended;
    },
    /** Starts a new process with the data that the last one has stored. */
    async start(): Promise<void> {
      running = await start();
    },
    /** Starts a new process without a screen, as the system does when a push arrives. */
    async startHidden(): Promise<void> {
      running = await start(true);
    },
    /**
     * Copies the keys and ratchet sessions. Call the result to restore them, with the phone off.
     */
    copySecrets(): () => void {
      const [secrets, texts] = [join(folder, 'secure-store'), join(folder, 'key-value')];
      for (const each of [secrets, texts]) cpSync(each, `${each}-copy`, { recursive: true });
      return () => {
        rmSync(secrets, { recursive: true });
        cpSync(`${secrets}-copy`, secrets, { recursive: true });
        const file = new SqliteFile(join(texts, 'texts.db'));
        file.prepare('ATTACH ? AS former').run(join(`${texts}-copy`, 'texts.db'));
        file.exec(`DELETE FROM texts WHERE key GLOB 'sealed.*';
          INSERT INTO texts SELECT * FROM former.texts WHERE key GLOB 'sealed.*'`);
        file.close();
      };
    },
    /**
     * Copies the keys, settings and databases of a phone that is off. Call the result to restore
     * them, with the phone off.
     */
    copyData(): () => void {
      const parts = ['secure-store', 'key-value', 'databases'].map((name) => join(folder, name));
      for (const part of parts) cpSync(part, `${part}-copy`, { recursive: true });
      return () => {
        for (const part of parts) {
          rmSync(part, { recursive: true });
          cpSync(`${part}-copy`, part, { recursive: true });
        }
      };
    },
    /**
     * Deletes the keys of a phone that is off. This plays a new phone to which the system has
     * copied all data of an old one except its keys.
     */
    removeSecrets: () => rmSync(join(folder, 'secure-store'), { recursive: true }),
    /** Stops the phone and deletes its data. */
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
  isHidden: boolean,
) {
  const log = openSync(join(folder, LOG), 'a');
  const child = fork(program, {
    env: {
      ...process.env,
      MESSENGER_DATA: folder,
      EXPO_PUBLIC_MESSENGER_CONFIG: JSON.stringify(config),
      MESSENGER_PUSH: new URL('/push/', config.NAME_BASE_URL).href.replace('http', 'ws'),
      MESSENGER_APP_STATE: isHidden ? 'background' : 'active',
    },
    execArgv: ['--enable-source-maps'],
    // Lets the test and the phone's process send each other bytes, dates and maps, which JSON can't
    // contain.
    serialization: 'advanced',
    // The log goes to a file, because a pipe would slow the phone down at every line.
    stdio: ['ignore', log, log, 'ipc'],
  });
  closeSync(log);

  const answers = new Map<number, (answer: Answer) => void>();
  let calls = 0;
  let mayEnd = false;

  const ended = new Promise<void>((resolve) => child.once('close', () => resolve()));
  const crashed = new Promise<never>((_, reject) => {
    ended.then(() => mayEnd || reject(new Error(`The phone has crashed:\n${readLog(folder)}`)));
  });
  crashed.catch(() => {});

  const started = new Promise<string[]>((resolve) => {
    child.on('message', (message: Message) => {
      if ('event' in message) events.push(message.event);
      else if ('commands' in message) resolve(message.commands);
      else answers.get(message.id)?.(message);
    });
  });

  async function ask(name: string, args: unknown[]): Promise<unknown> {
    if (child.killed || child.signalCode) throw new Error(`${name}: the phone is off`);
    calls += 1;
    const id = calls;
    const answered = new Promise<Answer>((resolve) => answers.set(id, resolve));
    // If the process has ended, the message can't be delivered. That is no error.
    child.send({ id, name, args }, () => {});
    const answer = await Promise.race([answered, crashed]);
    answers.delete(id);
    if ('error' in answer) throw Object.assign(new Error(), answer.error);
    return answer.result;
  }

  return {
    commands: await Promise.race([started, crashed]),
    ended,
    ask,

    async stopAt(fault: 'stopAtWrite' | 'stopAtAnswer', ...place: unknown[]): Promise<void> {
      mayEnd = true;
      await ask(fault, place);
    },

    freeze(): () => void {
      const { pid } = child;
      if (!pid) throw new Error('the phone is off');
      process.kill(pid, 'SIGSTOP');
      return () => void process.kill(pid, 'SIGCONT');
    },

    stop(): Promise<void> {
      mayEnd = true;
      child.kill('SIGKILL');
      return ended;
    },
  };
}
