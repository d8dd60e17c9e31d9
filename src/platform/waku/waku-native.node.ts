import { NodeWebSocket } from '@/platform/node-web-socket';

// The node connects as browsers do, but Node 20 has no `WebSocket`.
globalThis.WebSocket ??= NodeWebSocket as unknown as typeof globalThis.WebSocket;

export * from './waku-native.ts';
