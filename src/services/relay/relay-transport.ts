/** The road to the relay network, over which payloads go out and come in by content topic. */
export interface RelayTransport {
  readonly state: 'idle' | 'connecting' | 'connected' | 'closed';
  connect(): Promise<void>;
  /** Forgets every subscription. */
  disconnect(): Promise<void>;

  /** Resolves when a relay has taken the payload. */
  publish(topic: string, payload: Uint8Array, options?: { ephemeral?: boolean }): Promise<void>;
  /** Returns what ends it. Payloads may come twice, and are missed while the filter is unhealthy. */
  subscribe(topic: string, handler: (payload: Uint8Array) => void): () => void;

  // A transport for a short errand needn't have the rest.

  /** Says that a payload will follow in a moment, so that its way is ready by then. Never fails. */
  preparePublish?(): void;
  /** Tells at once and at every change whether subscriptions deliver. */
  onFilterHealth?(listener: (healthy: boolean) => void): () => void;
  /** Tells that subscriptions deliver again, so that what was missed can be fetched. */
  onRealtimeRecovered?(listener: () => void): () => void;
  /** While it says no, lost subscriptions are left alone until `refreshIfLost`. */
  setRealtimeNeeded?(isNeeded: () => boolean): void;
  refreshSubscriptions?(why: string): Promise<void>;
  refreshIfLost?(why: string): Promise<void>;
}
