/**
 * The list belongs to the relay node, because Node needs it as well. It adds functions for
 * promises, abort signals and sockets.
 */
import '@/platform/relay-node/polyfills';
import './byte-buffer';
import { markBootStep } from './boot-clock';

globalThis.process ??= {} as NodeJS.Process;
process.env ??= {} as NodeJS.ProcessEnv;
process.nextTick ??= (task: (...values: unknown[]) => void, ...values: unknown[]) => {
  setTimeout(task, 0, ...values);
};

markBootStep('wakuPolyfills');
