import { messageOf } from '@/lib/errors';
import type { WakuNativeModule } from './waku-native';

export const LISTENER_FAILED = '[waku-native] 监听方抛错(忽略):';

type Context = Record<string, unknown>;

/** The logs to which the relay connection writes. */
export interface WakuLog {
  /** Writes to the app's general log. */
  trace(event: string, fields: object): void;
  /** Writes to the log that explains why a call or message didn't arrive. */
  logCall(message: string, ctx: Context): void;
  /**
   * Like `logCall`, for messages that repeat. Unless a call is in progress, those with the same
   * `key` are written at most every ten minutes, with the number of those left out.
   */
  logNoise(key: string, level: 'info' | 'warn', message: string, ctx: Context): void;
}

/** The end of a peer id, enough to tell relays apart in the log. */
export const peerTag = (peerId: string): string => peerId.slice(-8);

export const topicTag = (topic: string): string => topic.slice(-12);

export const reasonTag = (error: unknown): string => messageOf(error).slice(0, 160);

export async function traceSelfPeerId({ trace }: WakuLog, node: WakuNativeModule): Promise<void> {
  const { result } = JSON.parse(await node.peerId()) as { result?: unknown };
  if (typeof result === 'string' && result) trace('waku.self', { peer: result });
}
