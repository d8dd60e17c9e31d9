import '@/core/app-core';
import { chatDeviceSession } from '@/core/message-deps';
import { coreConfig } from '@/core/runtime';
import { serverTimeNow } from '@/core/server-clock';
import { receivedUsername } from '@/lib/contacts/username-status';
import { bodyOf, type Did, isValidDid } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { receivedName } from '@/lib/received-name';
import { receivedDid } from '@/lib/received-values';
import { receivedAvatar } from '@/services/avatar/avatar-ref';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { httpPostJson } from '@/services/http/json-client';
import type { ServiceError } from '@/services/http/service-error';
import { bytesToB64, utf8 } from '@/services/store/bytes';
import { Writer } from '@/services/wire/wire-io';
import { nameServerProof } from './name-server-proof';

/** A person's public data on the name server. */
export interface NameCard {
  did: Did;
  username?: string;
  nickname?: string;
  avatarRef?: string;
}

/** "conflict": the name belongs to someone else. "cooldown": it did until recently. */
export type NameOutcome = { ok: true } | { ok: false; reason: 'network' | 'conflict' | 'cooldown' };

interface NameGatewayPorts {
  /** Sends a request to the name server. Fails if the server refuses it. */
  post(path: string, body: object, timeoutMs?: number): Promise<unknown>;
  serverTimeNow(): number;
  loadDeviceSession(): Promise<DeviceSession | null>;
}

/** Looks up and changes usernames. Only `searchIdentity` fails if the server can't be reached. */
export function createNameGateway({ post, serverTimeNow, loadDeviceSession }: NameGatewayPorts) {
  async function change(
    did: Did,
    path: string,
    username: string,
    timeoutMs?: number,
  ): Promise<NameOutcome> {
    try {
      const session = await loadDeviceSession();
      // The user may have switched to another identity since the name was typed.
      if (!session || bodyOf(session.did) !== bodyOf(did)) return { ok: false, reason: 'network' };
      // An empty name is written too, because releasing a name sends one.
      const payload = new Writer()
        .bytes(1, did16(session.did))
        .bytes(2, utf8(username))
        .varint(3, serverTimeNow())
        .finish();
      const body = { payload: bytesToB64(payload), ...nameServerProof(session, payload) };
      await post(path, body, timeoutMs);
      return { ok: true };
    } catch (error) {
      if ((error as ServiceError).status !== 409) return { ok: false, reason: 'network' };
      return { ok: false, reason: hasCode(error, 'ERR_IN_COOLDOWN') ? 'cooldown' : 'conflict' };
    }
  }

  return {
    claimUsername: (did: Did, username: string) => change(did, '/v1/username/claim', username),
    renameUsername: (did: Did, username: string) => change(did, '/v1/username/rename', username),
    releaseUsername: (did: Did, timeoutMs?: number) =>
      change(did, '/v1/username/release', '', timeoutMs),

    /**
     * Searches for people by username or DID. Fails without a connection, because users would
     * otherwise read that a person doesn't exist.
     */
    async searchIdentity(query: string): Promise<NameCard[]> {
      const reply = await post('/v1/search', { q: query }).catch((error: ServiceError) => {
        // Some servers refuse a search that finds nobody.
        if (error.status !== 404) throw error;
      });
      const { results } = Object(reply) as { results?: unknown };
      return Array.isArray(results) ? results.flatMap((card) => cardFrom(card) ?? []) : [];
    },

    /**
     * Finds the person who has this DID or username. Null if nobody has it, or if the server can't
     * be reached.
     */
    async resolveIdentity(name: string): Promise<NameCard | null> {
      const typed = name.trim();
      const wanted = isValidDid(typed)
        ? { did: typed }
        : { username: typed.replace(/^@/, '').toLowerCase() };
      return cardFrom(await post('/v1/resolve', wanted).catch(() => null));
    },
  };
}

function cardFrom(reply: unknown): NameCard | null {
  const { username, nickname, avatar_url, ...card } = Object(reply) as Record<string, unknown>;
  const did = receivedDid(card.did);
  if (!did) return null;
  return {
    did,
    username: receivedUsername(username),
    nickname: receivedName(nickname),
    avatarRef: receivedAvatar(avatar_url),
  };
}

export const { claimUsername, renameUsername, releaseUsername, searchIdentity, resolveIdentity } =
  createNameGateway({
    post: async (path, body, timeoutMs) =>
      httpPostJson(coreConfig().nameBaseUrl, path, body, { timeoutMs }),
    serverTimeNow,
    loadDeviceSession: () => chatDeviceSession().loadDeviceSession(),
  });
