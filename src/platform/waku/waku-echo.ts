import { toString as toText } from 'uint8arrays/to-string';
import { logFailure } from '@/lib/errors';
import { wait } from '@/lib/wait';
import { primitives } from '@/platform/primitives';
import type { createWakuFilter } from './waku-filter';
import type { createWakuHandlers } from './waku-handlers';
import { checkErr } from './waku-native';
import type { createWakuRelays, WakuLink } from './waku-relays';

const PATIENCE_MS = 10_000;

interface WakuEchoPorts extends WakuLink {
  pubsubTopic: string;
  relays: Pick<ReturnType<typeof createWakuRelays>, 'current' | 'other'>;
  filter: ReturnType<typeof createWakuFilter>;
  handlers: ReturnType<typeof createWakuHandlers>;
}

/**
 * Tells whether the relay delivers messages, by one that this device sends to itself on a topic of
 * its own. It goes through another relay, if there is one: a relay that has lost its neighbours
 * still delivers what it is given itself.
 */
export function createWakuEcho(ports: WakuEchoPorts) {
  const { node, signal, pubsubTopic, relays, filter, handlers } = ports;

  return async function hearsItself(topic: string, withinMs = PATIENCE_MS): Promise<boolean> {
    const relay = relays.current;
    if (await filter.subscribe([topic], relay)) return false;
    const heard = new AbortController();
    const remove = handlers.add(topic, () => heard.abort());
    const payload = toText(primitives.randomBytes(16), 'base64pad');
    const message = JSON.stringify({ payload, contentTopic: topic, ephemeral: true });
    await node
      .lightpushPublish(message, pubsubTopic, relays.other, PATIENCE_MS)
      .then(checkErr)
      .then(() => wait(withinMs, heard.signal, signal))
      .catch(logFailure('[waku-native] echo not sent:'));
    remove();
    filter.unsubscribe(topic, relay).catch(logFailure('[waku-native] echo topic not left:'));
    return heard.signal.aborted;
  };
}
