/** Promises, abort signals and sockets come from the relay node's own list, which Node needs too. */
import '@/platform/relay-node/polyfills';
import './byte-buffer';
import { markBootStep } from './boot-clock';

globalThis.process ??= {} as NodeJS.Process;
process.env ??= {} as NodeJS.ProcessEnv;
process.nextTick ??= (task: (...values: unknown[]) => void, ...values: unknown[]) => {
  setTimeout(task, 0, ...values);
};

markBootStep('wakuPolyfills');
