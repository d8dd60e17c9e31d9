import type * as Phones from './next-turn';

const waiting: (() => void)[] = [];

/**
 * Messages to the page itself take the place of timers, which browsers delay by at least 4 ms, and
 * by up to a minute in a hidden tab.
 */
const channel = new MessageChannel();
channel.port1.onmessage = () => waiting.shift()?.();

export const nextTurn: typeof Phones.nextTurn = () =>
  new Promise((resolve) => {
    waiting.push(resolve);
    channel.port2.postMessage(null);
  });
