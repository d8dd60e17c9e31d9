import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useRouteParams } from '@/hooks/use-route-params';
import { useT } from '@/i18n/i18n';
import { canonicalDid, type Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { createLocalVideoTrack, type SfuLocalTrack } from '@/platform/calls/sfu-media';
import {
  createMobileCallDiagnostics,
  newTestMeetingId,
  newTestSecret,
} from '@/services/call-media/call-diagnostics';
import { deviceDoor } from '@/services/call-media/device-door';
import { liveKitClient } from '@/services/call-media/media-client';
import { getConnSnapshot, subscribeConn } from '@/services/sfu/sfu-connection';
import { roomVideos } from './dev-livekit-tiles';

const MAX_LINES = 120;
const NO_IDENTITY = 'loadDeviceSession() 返回空 —— 本机还没注册身份,请先走注册/登录流程';

/**
 * Lets a developer join the media room of any meeting. Failures appear as lines of the page's log.
 */
export function useDevLiveKit() {
  const t = useT();
  const params = useRouteParams<'room' | 'mms'>();
  const [diagnostics] = useState(createMobileCallDiagnostics);
  const [meetingId, setMeetingId] = useState(params.room ?? '');
  const [mms, setMms] = useState(params.mms ?? '');
  const [withKeys, setWithKeys] = useState(true);
  const [lines, setLines] = useState<string[]>([]);
  const [identity, setIdentity] = useState<{ did?: Did; error?: string }>({});
  const [preview, setPreview] = useState<SfuLocalTrack>();
  const [media, setMedia] = useState(liveKitClient.connectionStateSnapshot);
  const [participants, setParticipants] = useState(liveKitClient.participantsSnapshot);
  const [videos, setVideos] = useState(roomVideos);
  const conn = useSyncExternalStore(subscribeConn, getConnSnapshot);

  const [log] = useState(() => (text: string, forConsole = text): void => {
    const line = `${new Date().toISOString().slice(11, -1)}  ${text}`;
    console.log(`[dev-sfu] ${forConsole}`);
    setLines((lines) => [line, ...lines].slice(0, MAX_LINES));
  });

  useEffect(() => {
    diagnostics.loadIdentity().then(
      (found) => setIdentity(found ?? { error: NO_IDENTITY }),
      (error) => setIdentity({ error: messageOf(error) }),
    );
  }, [diagnostics]);

  useEffect(() => {
    const endStates = liveKitClient.onConnectionState((state) => {
      setMedia(state);
      log(`media: ${state}`);
    });
    const endParticipants = liveKitClient.onParticipantChange((people) => {
      setParticipants(people);
      setVideos(roomVideos());
      const names = people.map(
        ({ did, isLocal }) => `${did.slice(0, 14)}…${isLocal ? '(本机)' : ''}`,
      );
      log(`参会者 ${people.length}:${names.join(', ')}`);
    });
    return () => {
      endStates();
      endParticipants();
    };
  }, [log]);

  // The camera must be turned off when the page is closed.
  useEffect(() => () => preview?.stop(), [preview]);
  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);

  /**
   * Logs an error, which may contain the meeting's secret. Only the page shows the secret: the
   * console's line leaves it out, because the app's log stores that line.
   */
  function logFailed(failure: string, error: unknown): void {
    const text = failure + messageOf(error);
    log(text, mms ? text.replaceAll(mms, '…') : text);
  }

  /** Runs an action, and logs its result or its failure. */
  async function attempt(failure: string, run: () => Promise<string>): Promise<void> {
    try {
      log(await run());
    } catch (error) {
      logFailed(failure, error);
    }
  }

  return {
    isAvailable: liveKitClient.isAvailable(),
    identity,
    conn,
    media,
    preview,
    videos,
    lines,
    withKeys,
    toggleKeys: (): void => setWithKeys(!withKeys),

    meetingId,
    setMeetingId,
    newMeetingId(): void {
      const id = newTestMeetingId();
      setMeetingId(id);
      log(t('已生成 meetingId={id} —— 抄到另一台(必须逐字节相同)', { id }));
    },
    mms,
    setMms,
    newSecret(): void {
      setMms(newTestSecret());
      log(t('已生成 MMS —— 抄到另一台(必须同一把,否则解不出对端画面)'));
    },

    togglePreview: () =>
      attempt(t('✗ 本地预览失败:'), async () => {
        setPreview(undefined);
        if (preview) return t('已关闭本地预览(摄像头释放)');
        const track = await createLocalVideoTrack();
        if (isOpen.current) setPreview(track);
        else track.stop();
        return t('✓ 本地预览轨道已创建 —— ④ 画面区应出现自己的摄像头');
      }),

    async connect(): Promise<void> {
      const id = meetingId.trim();
      if (!id) log(t('✗ 先填/生成 meetingId(两台必须相同)'));
      else if (withKeys && !mms.trim()) {
        log(t('✗ E2EE 开着就必须填 MMS(两台同一把),否则对端只会看到雪花'));
      } else {
        log(`connectToSfu  meeting=${id}  did=${identity.did?.slice(0, 20)}…`);
        await attempt(t('✗ connectToSfu 失败:'), async () => {
          const room = { meetingId: id, mms };
          const { peerId, wsUrl } = await diagnostics.connect(room, withKeys, log);
          return t('✓ 已连上  peer={peerId}  ws={wsUrl}', { peerId, wsUrl });
        });
      }
    },
    publish: (kind: 'audio' | 'video') =>
      attempt(t('✗ 发布 {kind} 失败:', { kind }), async () => {
        deviceDoor.userTurnsOn(meetingId.trim(), kind);
        await liveKitClient.publishLocal(kind);
        return t('✓ 已发布 {kind}', { kind });
      }),

    async injectKeys(): Promise<void> {
      if (!diagnostics.hasKeyProvider()) {
        log(t('✗ 还没连接(KeyProvider 由 connectToSfu 在建连前交给本页)'));
        return;
      }
      const others = participants.map(({ did }) => did);
      const dids = [...new Set([canonicalDid(identity.did ?? ''), ...others])];
      const inject = diagnostics.injectKeys({ meetingId, mms }, dids, log);
      await inject.catch((error) => logFailed(t('✗ 注入失败:'), error));
    },

    disconnect: () =>
      attempt(t('✗ 断开异常:'), async () => {
        await diagnostics.disconnect();
        return t('已断开');
      }),
  };
}

export type DevLiveKit = ReturnType<typeof useDevLiveKit>;
