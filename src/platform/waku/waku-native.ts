import type { WakuNativeModule } from '@/platform/relay-node/relay-node';

export type { WakuNativeModule };

/** Creates this device's client for the relays. Its code is loaded with the first call. */
export async function loadWakuNative(): Promise<WakuNativeModule> {
  const { RelayNode } = await import('@/platform/relay-node/relay-node');
  return new RelayNode();
}

/** Throws if the node's answer is an error. */
export function checkErr(answer: string | null | undefined): void {
  const error = errorOf(parsed(answer));
  if (error) throw new Error(`waku-native: ${error}`);
}

/** Returns why a subscription failed, or `undefined` if it was accepted. */
export function subscribeError(answer: string | null | undefined): string | undefined {
  const whole = parsed(answer);
  const error = errorOf(whole);
  if (error) return error;
  const { result } = (whole ?? {}) as { result?: unknown };
  const granted = typeof result === 'string' ? parsed(result) : result;
  const { subscriptions } = (granted ?? {}) as { subscriptions?: unknown };
  const isEmpty = Array.isArray(subscriptions) && subscriptions.length === 0;
  return errorOf(granted) ?? (isEmpty ? 'subscriptions 为空(未订上任何 peer)' : undefined);
}

// Parses an answer of this device's relay client. An answer that is empty or isn't JSON gives
// `undefined`, which counts as a success.
function parsed(answer: string | null | undefined): unknown {
  try {
    return answer ? JSON.parse(answer) : undefined;
  } catch {
    return undefined;
  }
}

function errorOf(answer: unknown): string | undefined {
  const { error } = (answer ?? {}) as { error?: unknown };
  if (!error) return undefined;
  return typeof error === 'string' ? error : JSON.stringify(error);
}
