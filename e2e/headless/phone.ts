/** The program of a headless phone. A test gives the commands. */

import { ready } from '@/platform/primitives/libsodium';
import type { Answer, Call, Message } from './messages.ts';

await ready;
// Only now: the app's modules use the primitives while they load.
const { commands, start } = await import('./commands.ts');

const send = (message: Message) => process.send?.(message);

async function answer({ id, name, args }: Call): Promise<Answer> {
  try {
    const command = commands[name as keyof typeof commands] as (...args: unknown[]) => unknown;
    return { id, result: await command(...args) };
  } catch (error) {
    // An error loses on its way what isn't named here.
    const { name, message, stack, code } = error as Error & { code?: string };
    return { id, error: { name, message, stack, code } };
  }
}

process.on('message', async (call: Call) => send(await answer(call)));
// The test is gone, and nobody else ends this process.
process.once('disconnect', () => process.exit());

await start((event) => send({ event }));
send({ commands: Object.keys(commands) });
