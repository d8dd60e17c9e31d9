/**
 * Enters a media room without a meeting, in order to test the media servers:
 *
 *   discovering → authing → connecting → connected
 *                    ▲           │
 *                    └ the next server, up to three; then failed
 *
 * If the request names a `pinned` server, no other is tried, because others lack its room.
 */

import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logCallStage, measureCallStep } from '@/services/call-media/call-step-timing';
import { ServiceError } from '@/services/http/service-error';
import { describeErr, type RoomToken, type roomTokenCache, type TokenSigner } from './room-token';
import type { OnKeyProvider, SfuConnect, SfuConnection } from './sfu-connect';
import type { SfuLocator } from './sfu-locator';
import type { SfuCandidate } from './sfu-record';
import type { sfuSelector } from './sfu-selector';
import { apiUrlFromWs } from './ws-url';

export const MAX_CONNECT_ATTEMPTS = 3;

interface SelfConnectRequest {
  meetingId: string;
  senderDid: Did;
  signer: TokenSigner;
  onKeyProvider?: OnKeyProvider;
  preferRegion?: string;
  forNewMeeting?: boolean;
  maxAttempts?: number;
  /** The only server to try. */
  pinned?: { peerId: string; wsUrl: string };
  signal?: AbortSignal;
}

interface SelfConnectPorts {
  room: SfuConnect['room'];
  discoverCandidates: SfuLocator['discoverCandidates'];
  selector: Pick<typeof sfuSelector, 'prewarm' | 'select' | 'reportFailure'>;
  tokens: typeof roomTokenCache;
  now?(): number;
}

export function createSelfConnect(ports: SelfConnectPorts) {
  const { room, discoverCandidates, selector, tokens, now = serverTimeNow } = ports;
  const { conn } = room;
  let running: { meetingId: string; task: Promise<SfuConnection> } | undefined;

  async function connect(request: SelfConnectRequest): Promise<SfuConnection> {
    const { meetingId, pinned } = request;
    const startedAt = now();
    conn.begin({ state: 'discovering', meetingId, attempt: 0 });
    const fail = (message: string): never => {
      const totalMs = now() - startedAt;
      conn.update({ state: 'failed', error: message, timings: { totalMs } });
      throw new ServiceError('ERR_UPSTREAM', message);
    };
    return pinned
      ? enterPinned(request, pinned, startedAt, fail)
      : enterBest(request, startedAt, fail);
  }

  async function enterBest(
    request: SelfConnectRequest,
    startedAt: number,
    fail: (message: string) => never,
  ): Promise<SfuConnection> {
    const { meetingId, preferRegion, forNewMeeting, maxAttempts = MAX_CONNECT_ATTEMPTS } = request;
    const candidates = await discoverCandidates(meetingId);
    conn.update({ timings: { discoverMs: now() - startedAt } });
    if (candidates.length === 0) {
      return fail('[connect] 没有可用的 SFU 候选(relay 查不到且无静态兜底)');
    }
    const options = { preferRegion, forNewMeeting };
    const attempts = Math.min(maxAttempts, candidates.length);
    let failure = '[connect] 连接失败';

    for (let attempt = 1; attempt <= attempts; attempt += 1) {
      const selectingSince = now();
      const candidate = await selector
        .select(candidates, options)
        .catch((error) => fail(describeErr(error)));
      conn.update({ timings: { selectMs: now() - selectingSince } });
      assertWanted(request);
      if (!candidate) return fail('[connect] 全部候选均被降权或探测失败');

      const { peerId } = candidate;
      conn.update({ state: 'authing', peerId, attempt });
      try {
        return await enter(request, candidate, startedAt);
      } catch (error) {
        assertWanted(request);
        failure = describeErr(error);
        console.warn(`[connect] 候选 ${peerId} 失败(第 ${attempt}/${attempts} 次):${failure}`);
        selector.reportFailure(peerId);
        await room.close();
      }
    }
    return fail(failure);
  }

  async function enterPinned(
    request: SelfConnectRequest,
    { peerId, wsUrl }: NonNullable<SelfConnectRequest['pinned']>,
    startedAt: number,
    fail: (message: string) => never,
  ): Promise<SfuConnection> {
    conn.update({ state: 'authing', peerId, attempt: 1 });
    try {
      const candidate = { peerId, wsUrl, apiUrl: apiUrlFromWs(wsUrl) };
      return await enter(request, candidate, startedAt);
    } catch (error) {
      assertWanted(request);
      await room.close();
      const why = describeErr(error);
      return fail(
        `[connect] 钉定节点 ${peerId} 连接失败(不 failover,换台会落到另一个 room):${why}`,
      );
    }
  }

  async function enter(
    request: SelfConnectRequest,
    candidate: SfuCandidate,
    startedAt: number,
  ): Promise<SfuConnection> {
    const { meetingId, senderDid, onKeyProvider } = request;
    try {
      const token = await getToken(request, candidate);
      assertWanted(request);
      conn.update({ state: 'connecting' });
      const enteringSince = now();
      const connection = await room.enter({
        meetingId,
        token,
        onKeyProvider,
        assertWanted: () => assertWanted(request),
      });
      const connectMs = now() - enteringSince;
      const totalMs = now() - startedAt;
      conn.update({ state: 'connected', timings: { connectMs, totalMs } });
      const times = `connect=${connectMs}ms total=${totalMs}ms`;
      console.log(`[connect] 选点建连完成 peer=${candidate.peerId} ${times}`);
      return connection;
    } catch (error) {
      tokens.invalidate(meetingId, senderDid);
      throw error;
    }
  }

  async function getToken(
    { meetingId, senderDid, signer }: SelfConnectRequest,
    candidate: SfuCandidate,
  ): Promise<RoomToken> {
    const askedAt = now();
    const onCandidateFailed = (peerId: string) => selector.reportFailure(peerId);
    const token = await measureCallStep(meetingId, 'token_request', () =>
      tokens.get([candidate], meetingId, senderDid, signer, { onCandidateFailed }),
    );
    const tokenMs = now() - askedAt;
    logCallStage(meetingId, 'token_ready', { ms: tokenMs });
    conn.update({ timings: { tokenMs } });
    return token;
  }

  function assertWanted({ meetingId, signal }: SelfConnectRequest): void {
    if (signal?.aborted || !room.isOwner(meetingId)) throw new Error('call connection canceled');
  }

  return {
    /**
     * Enters a media room. Another meeting's connection ends, because only one can use microphone
     * and camera.
     */
    async connectToSfu(request: SelfConnectRequest): Promise<SfuConnection> {
      const { meetingId } = request;
      const { state, meetingId: connected } = conn.getConnSnapshot();
      const current = room.current();
      if (state === 'connected' && connected === meetingId && current) return current;
      if (running?.meetingId === meetingId) return running.task;

      room.takeOver(meetingId);
      const task = (running || state === 'connected' ? room.leave() : Promise.resolve()).then(() =>
        connect(request),
      );
      const run = { meetingId, task };
      running = run;
      const end = () => {
        if (running === run) running = undefined;
      };
      task.then(end, end);
      return task;
    },
  };
}
