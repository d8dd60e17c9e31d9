import { fromString } from 'uint8arrays/from-string';
import { toString as toText } from 'uint8arrays/to-string';
import { createSnapshot } from '@/lib/snapshot';
import { wait } from '@/lib/wait';
import type { RelayEvents, WakuNativeModule } from '@/platform/relay-node/relay-node';

const TOPIC = '/messenger/1/open-line/json';
const TIMEOUT_MS = 10_000;
const RETRY_MS = 2000;
const KEPT = 100;

export interface OpenLineMessage {
  id: string;
  /** The end of the sender's peer id. */
  from: string;
  text: string;
}

interface OpenLinePorts {
  loadNode: () => WakuNativeModule | Promise<WakuNativeModule>;
  /** Multiaddresses, the first that answers is taken. */
  relays: () => string[];
  clusterId: () => number;
  shard: () => number;
  newId?: () => string;
}

/**
 * One topic of the relay on which everybody hears everybody, in plain text. It shows that the
 * relay works, until there are chats.
 */
export function createOpenLine({
  loadNode,
  relays,
  clusterId,
  shard,
  newId = () => crypto.randomUUID(),
}: OpenLinePorts) {
  const line = createSnapshot({
    state: 'connecting' as 'connecting' | 'connected' | 'lost',
    self: '',
    messages: [] as OpenLineMessage[],
  });
  const update = (change: Partial<ReturnType<typeof line.get>>) =>
    line.set({ ...line.get(), ...change });

  let node: WakuNativeModule | undefined;
  let relay = '';
  const pubsubTopic = () => `/waku/2/rs/${clusterId()}/${shard()}`;

  return {
    get: line.get,
    subscribe: line.subscribe,

    /** Connects, and again whenever the connection is lost, until the signal aborts. */
    async run(signal: AbortSignal): Promise<void> {
      const own = await loadNode();
      node = own;
      update({ state: 'connecting' });
      const listening = own.addListener('onWakuMessage', ({ json }) => hear(JSON.parse(json)));
      const config = { clusterID: clusterId(), shards: [shard()], keepAliveInterval: 5 };
      required(await own.newNode(JSON.stringify(config)));
      required(await own.start());
      update({ self: String(required(await own.peerId())).slice(-6) });
      while (!signal.aborted) {
        if (line.get().state !== 'connected') await connect(own);
        await wait(RETRY_MS, signal);
      }
      listening.remove();
      await own.stop();
    },

    async say(text: string): Promise<void> {
      if (!node) throw new Error('not connected');
      const message: OpenLineMessage = { id: newId(), from: line.get().self, text };
      const payload = toText(fromString(JSON.stringify(message)), 'base64pad');
      const draft = JSON.stringify({ payload, contentTopic: TOPIC, ephemeral: true });
      required(await node.lightpushPublish(draft, pubsubTopic(), relay, TIMEOUT_MS));
    },
  };

  async function connect(own: WakuNativeModule): Promise<void> {
    const filter = JSON.stringify({ pubsubTopic: pubsubTopic(), contentTopics: [TOPIC] });
    for (const address of relays()) {
      try {
        required(await own.connect(address, TIMEOUT_MS));
        relay = address.slice(address.lastIndexOf('/') + 1);
        required(await own.filterSubscribe(filter, relay, TIMEOUT_MS));
        return update({ state: 'connected' });
      } catch (error) {
        console.warn('[open-line] 中继连接失败', address, error);
      }
    }
    update({ state: 'lost' });
  }

  function hear({ type, event }: { type: string; event: unknown }): void {
    if (type === 'filter_health') {
      if (!(event as RelayEvents['filter_health']).healthy) update({ state: 'lost' });
      return;
    }
    const message = read((event as RelayEvents['message']).wakuMessage.payload);
    const { messages } = line.get();
    // A relay may deliver twice.
    if (!message || messages.some(({ id }) => id === message.id)) return;
    update({ messages: [...messages, message].slice(-KEPT) });
  }
}

/** `null` for what others than this app sent. */
function read(payload: string): OpenLineMessage | null {
  try {
    const { id, from, text } = JSON.parse(toText(fromString(payload, 'base64pad')));
    const isMessage = [id, from, text].every((part) => typeof part === 'string');
    return isMessage ? { id, from, text } : null;
  } catch {
    return null;
  }
}

function required(answer: string): unknown {
  const { error, result } = JSON.parse(answer);
  if (error) throw new Error(error);
  return result;
}
