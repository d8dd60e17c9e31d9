import { WebSocket } from 'ws';

// The node dials as browsers do; Node 20 has nothing to dial with.
globalThis.WebSocket ??= WebSocket as unknown as typeof globalThis.WebSocket;

export * from './waku-native.ts';
