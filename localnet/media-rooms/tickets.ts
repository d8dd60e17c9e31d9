/** Writes and reads tickets. A ticket is a JWT (HS256) with the claims that LiveKit reads. */

import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';

export interface Rights {
  canPublish: boolean;
  canSubscribe: boolean;
}

export interface Ticket extends Rights {
  room: string;
  identity: string;
}

export type Tickets = ReturnType<typeof createTickets>;

export function createTickets(now: () => number) {
  const secret = randomBytes(32);
  const sign = (text: string) => createHmac('sha256', secret).update(text).digest('base64url');

  /** Returns nothing if the ticket has expired or wasn't signed with `secret`. */
  function read(jwt: string): Ticket | undefined {
    const [head, claims = ''] = jwt.split('.');
    const given = Buffer.from(jwt);
    const genuine = Buffer.from(`${head}.${claims}.${sign(`${head}.${claims}`)}`);
    if (given.length !== genuine.length || !timingSafeEqual(given, genuine)) return undefined;
    const { identity, exp, video } = JSON.parse(Buffer.from(claims, 'base64url').toString());
    const { room, canPublish, canSubscribe } = video;
    return exp * 1000 > now() ? { identity, room, canPublish, canSubscribe } : undefined;
  }

  return {
    read,

    write({ identity, room, canPublish, canSubscribe }: Ticket, expiresAtMs: number): string {
      const claims = {
        sub: identity,
        identity,
        exp: Math.floor(expiresAtMs / 1000),
        video: { room, roomJoin: true, canPublish, canSubscribe },
      };
      const text = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`;
      return `${text}.${sign(text)}`;
    },

    /** Finds the ticket of a request. Browsers send it in the address, others may use a header. */
    shownBy: (url: URL, { authorization = '' }: IncomingHttpHeaders) =>
      read(url.searchParams.get('access_token') ?? authorization.replace('Bearer ', '')),
  };
}

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
