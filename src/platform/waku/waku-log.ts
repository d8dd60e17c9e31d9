import { messageOf } from '@/lib/errors';
import type { WakuNativeModule } from './waku-native';

export const LISTENER_FAILED = '[waku-native] 监听方抛错(忽略):';

type Context = Record<string, unknown>;

/** Where the relay connection leaves its traces. */
export interface WakuLog {
  /** The app log. */
  trace(event: string, fields: object): void;
  /** The log in which people look for why a call or a message didn't come through. */
  logCall(message: string, ctx: Context): void;
  /** The same for what repeats; `key` says what is alike. */
  logNoise(key: string, level: 'info' | 'warn', message: string, ctx: Context): void;
}

/** Enough of a peer id to tell it from others. */
export const peerTag = (peerId: string): string => peerId.slice(-8);

export const topicTag = (topic: string): string => topic.slice(-12);

export const reasonTag = (error: unknown): string => messageOf(error).slice(0, 160);

export async function traceSelfPeerId({ trace }: WakuLog, node: WakuNativeModule): Promise<void> {
  const { result } = JSON.parse(await node.peerId()) as { result?: unknown };
  if (typeof result === 'string' && result) trace('waku.self', { peer: result });
}
