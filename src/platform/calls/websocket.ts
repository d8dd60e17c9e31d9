export interface SocketOptions {
  protocols?: string[];
  headers?: Record<string, string>;
}

/** React Native's constructor also takes headers, which the browser's type doesn't have. */
type Constructor = new (
  address: string,
  protocols: string[] | undefined,
  options: { headers: Record<string, string> },
) => WebSocket;

/**
 * Opens a socket whose binary messages arrive as `ArrayBuffer`. The version for browsers ignores
 * the headers and subprotocols.
 */
export function openSocket(address: string, options: SocketOptions = {}): WebSocket {
  const { protocols, headers = {} } = options;
  const socket = new (WebSocket as unknown as Constructor)(address, protocols, { headers });
  socket.binaryType = 'arraybuffer';
  return socket;
}
