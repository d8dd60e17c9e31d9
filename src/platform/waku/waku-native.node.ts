import { NodeWebSocket } from '@/platform/node-web-socket';

// The node dials as browsers do; Node 20 has nothing to dial with.
globalThis.WebSocket ??= NodeWebSocket as unknown as typeof globalThis.WebSocket;

export * from './waku-native.ts';
