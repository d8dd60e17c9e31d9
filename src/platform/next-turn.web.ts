import type * as Phones from './next-turn';

const waiting: (() => void)[] = [];

/** Timers take 4 ms at least, and up to a minute in a hidden tab. Messages are never held back. */
const channel = new MessageChannel();
channel.port1.onmessage = () => waiting.shift()?.();

export const nextTurn: typeof Phones.nextTurn = () =>
  new Promise((resolve) => {
    waiting.push(resolve);
    channel.port2.postMessage(null);
  });
