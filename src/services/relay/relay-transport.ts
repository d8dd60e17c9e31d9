/**
 * The connection to the relay network. What is published on a topic reaches all who subscribe to
 * it.
 */
export interface RelayTransport {
  readonly state: 'idle' | 'connecting' | 'connected' | 'closed';
  connect(): Promise<void>;
  /** Closes the connection and removes all subscriptions. */
  disconnect(): Promise<void>;

  /** Sends a payload to all who listen to the topic. Resolves when a relay has accepted it. */
  publish(topic: string, payload: Uint8Array, options?: { ephemeral?: boolean }): Promise<void>;
  /**
   * Receives what is published on a topic, until the returned function is called. Payloads may
   * arrive twice, and are lost while the relay doesn't have the subscription.
   */
  subscribe(topic: string, handler: (payload: Uint8Array) => void): () => void;

  // The following functions are optional, so that transports in tests needn't have them.

  /** Prepares the connection for a payload that will be published in a moment. Never fails. */
  preparePublish?(): void;
  /** Reports whether subscriptions deliver messages, now and at every change. */
  onFilterHealth?(listener: (healthy: boolean) => void): () => void;
  /**
   * Calls the listener when subscriptions begin to deliver, at first and after each interruption,
   * so that messages missed before can be fetched.
   */
  onRealtimeRecovered?(listener: () => void): () => void;
  /**
   * Says when messages must arrive at once. While `isNeeded` returns false, lost subscriptions
   * aren't renewed at once, but only at the next regular renewal or when `refreshIfLost` is called.
   */
  setRealtimeNeeded?(isNeeded: () => boolean): void;
  /**
   * Whether messages arrive. To find out, this device sends itself one on the topic, which nobody
   * else may use.
   */
  hearsItself?(topic: string, withinMs?: number): Promise<boolean>;
  refreshSubscriptions?(why: string): Promise<void>;
  refreshIfLost?(why: string): Promise<void>;
}
