import { NodeWebSocket } from '@/platform/node-web-socket';

// The Waku node needs `WebSocket`, as in browsers, but Node.js 20 has none.
globalThis.WebSocket ??= NodeWebSocket as unknown as typeof globalThis.WebSocket;

export * from './waku-native.ts';
