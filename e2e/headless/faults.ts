import type { Did } from '@/lib/did';
import { keyValue } from '@/platform/storage/key-value';
import { secureStore } from '@/platform/storage/secure-store';
import { wakuTransport } from '@/platform/waku';
import { relayService } from '@/services/relay/relay-service';
import { publishTopic, subscribeTopic } from '@/services/relay/topics';
import { getAccountDb } from '@/state/db/account-db';

// What goes wrong on a phone, and what somebody can do to others over the relay.

/** From now on the phone's clock is so far ahead of the time. */
export function setClockAhead(ms: number): void {
  const now = Date.now;
  Date.now = () => now() + ms;
}

/** Ends the process as the system does, without a word, just before so many more writes. */
export function stopAtWrite(writes: number): void {
  let left = writes;
  const places: [object | null, string[]][] = [
    [keyValue, ['setItem', 'removeItem']],
    [secureStore, ['setItem', 'removeItem']],
    [getAccountDb(), ['runAsync']],
  ];
  for (const [store, names] of places) {
    for (const name of store ? names : []) {
      const write = Reflect.get(store ?? {}, name);
      Reflect.set(store ?? {}, name, (...args: unknown[]) => {
        left -= 1;
        if (left === 0) process.kill(process.pid, 'SIGKILL');
        return write.apply(store, args);
      });
    }
  }
}

const overheard: Uint8Array[] = [];
let tellHeard = () => {};

/** Listens to what others send to the identity. Resolves once the relay has taken the subscription. */
export async function overhear(peer: Did): Promise<void> {
  await relayService.ensureWakuConnected();
  wakuTransport.subscribe(subscribeTopic(peer), (payload) => {
    overheard.push(payload);
    tellHeard();
  });
  await wakuTransport.refreshSubscriptions('overhear');
}

/** Resolves once so many payloads were heard, without those before `from`. */
export async function heard(count: number, from = 0): Promise<Uint8Array[]> {
  while (overheard.length < count) {
    await new Promise<void>((resolve) => {
      tellHeard = resolve;
    });
  }
  return overheard.slice(from);
}

export const publish = (peer: Did, payload: Uint8Array): Promise<void> =>
  wakuTransport.publish(publishTopic(peer), payload);

/** A push has brought it. */
export const receivePush = (payload: Uint8Array): Promise<boolean> =>
  relayService.ingestPushedCall(payload, 'ref');
