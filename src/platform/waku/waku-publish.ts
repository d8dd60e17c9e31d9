import { toString as toText } from 'uint8arrays/to-string';
import { logFailure } from '@/lib/errors';
import { peerTag, reasonTag, topicTag, type WakuLog } from './waku-log';
import { checkErr, type WakuNativeModule } from './waku-native';

const ATTEMPTS = 4;
const PAUSE_MS = 1500;
const TIMEOUT_MS = 10_000;

export const NOT_CONNECTED = 'waku: 未连接';

interface Outlet {
  node: WakuNativeModule;
  pubsubTopic: string;
  relays: { readonly current: string };
  failOver(failed: string, why: string): void;
}

interface WakuPublishPorts extends Pick<WakuLog, 'trace'> {
  /**
   * Returns the connection to use, or `undefined` if there is none. Called before each attempt,
   * because the app may have connected again meanwhile.
   */
  outlet(): Outlet | undefined;
  /** Returns the reason if relays will never accept the message, so that it isn't sent again. */
  refusedForGood(error: unknown): string | undefined;
  now(): number;
  pause(ms: number): Promise<void>;
}

/** Publishes a message with several attempts. Each one uses another relay if possible. */
export function createWakuPublish({ outlet, refusedForGood, trace, now, pause }: WakuPublishPorts) {
  return async function publish(
    contentTopic: string,
    payload: Uint8Array,
    { ephemeral = true }: { ephemeral?: boolean } = {},
  ): Promise<void> {
    if (!outlet()) throw new Error(NOT_CONNECTED);
    const draft = { payload: toText(payload, 'base64pad'), contentTopic, ephemeral };
    const message = JSON.stringify(draft);
    const startedAt = now();

    for (let tries = 1; ; tries += 1) {
      const current = outlet();
      const relay = current?.relays.current ?? '';
      const end = (outcome: { ok: true } | { ok: false; err: string }) =>
        trace('net.publish', {
          relay: peerTag(relay),
          topic: topicTag(contentTopic.split('/').at(-2) ?? ''),
          bytes: payload.length,
          ms: now() - startedAt,
          tries,
          ...outcome,
        });
      try {
        await push(current, message, relay);
        return end({ ok: true });
      } catch (error) {
        const refusal = refusedForGood(error);
        if (refusal) {
          logFailure(`[waku-native] lightpush 被永久拒绝(${refusal}),不重试:`)(error);
        } else {
          current?.failOver(relay, 'publish');
          await pause(PAUSE_MS);
          if (tries < ATTEMPTS) continue;
        }
        end({ ok: false, err: reasonTag(error) });
        throw error;
      }
    }
  };
}

async function push(outlet: Outlet | undefined, message: string, relay: string): Promise<void> {
  if (!outlet) throw new Error(NOT_CONNECTED);
  const { node, pubsubTopic } = outlet;
  checkErr(await node.lightpushPublish(message, pubsubTopic, relay, TIMEOUT_MS));
}
