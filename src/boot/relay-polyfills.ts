/**
 * Adds functions for promises, abort signals and sockets that phones lack. They are defined beside
 * the code that connects to relays, because that code also runs in Node, which lacks some of them.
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
