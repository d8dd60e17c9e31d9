/** The program of a headless phone. It carries out the commands of a test. */

import { ready } from '@/platform/primitives/libsodium';
import type { Answer, Call, Message } from './messages.ts';

await ready;
// This import must wait until libsodium is ready, because the app's modules use it while they load.
const { commands, start } = await import('./commands.ts');

const send = (message: Message) => process.send?.(message);

async function answer({ id, name, args }: Call): Promise<Answer> {
  try {
    const command = commands[name as keyof typeof commands] as (...args: unknown[]) => unknown;
    return { id, result: await command(...args) };
  } catch (error) {
    // Properties of an error that aren't listed here would be lost on the way to the test.
    const { name, message, stack, code } = error as Error & { code?: string };
    return { id, error: { name, message, stack, code } };
  }
}

process.on('message', async (call: Call) => send(await answer(call)));
// The phone ends itself when the test process is gone, because nobody else would end it.
process.once('disconnect', () => process.exit());

await start((event) => send({ event }));
send({ commands: Object.keys(commands) });
