/** Imitates the service that brings pushes to phones, even if the app is closed. */

import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { PushData } from '@/services/push/fcm-channel';
import { refuseUpgrade } from '../loopback.ts';

export const PUSH_PATH = '/push/';

/** A phone listens at `/push/` followed by its token. It first gets the pushes that it missed. */
export function createPushService() {
  const sockets = new WebSocketServer({ noServer: true });
  const listening = new Map<string, WebSocket>();
  const waiting = new Map<string, string[]>();

  return {
    send(token: string, data: PushData): void {
      const text = JSON.stringify(data);
      const phone = listening.get(token);
      if (phone) phone.send(text);
      else waiting.set(token, [...(waiting.get(token) ?? []), text]);
    },

    upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
      const token = request.url?.slice(PUSH_PATH.length);
      if (!token) {
        refuseUpgrade(stream, '404 Not Found');
        return;
      }
      sockets.handleUpgrade(request, stream, head, (socket) => {
        listening.set(token, socket);
        socket.on('error', () => {});
        socket.once('close', () => {
          if (listening.get(token) === socket) listening.delete(token);
        });
        for (const text of waiting.get(token) ?? []) socket.send(text);
        waiting.delete(token);
      });
    },
  };
}
