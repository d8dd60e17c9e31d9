import { pushLog } from '@/diagnostics/push-diag-log';
import { t } from '@/i18n/i18n';
import { logFailure, messageOf } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { appState } from '@/platform/app-state';
import * as native from '@/platform/calls/call-native';
import { requestNotificationPermissionBestEffort } from '@/platform/push/notification-permission';
import { untilInFront } from '@/platform/until-in-front';

export interface CallForegroundStatus {
  running: boolean;
  /** Android refused the foreground service, so the call may end when the user leaves the app. */
  failed: boolean;
  /**
   * The foreground service runs, but notifications are off, so none leads the user back to the
   * call.
   */
  notificationsDisabled: boolean;
  /** Why Android's foreground service couldn't start. */
  reason?: string;
}

interface CallText {
  title: string;
  text: string;
}

interface ForegroundCall extends CallText {
  withCamera: boolean;
  ringing?: boolean;
  micGranted?: boolean;
}

interface CallForegroundPorts {
  native: Pick<typeof native, 'callService' | 'ringtone' | 'ringback'>;
  requestNotificationPermission(): Promise<void>;
  isInFront(): boolean;
  untilInFront(): Promise<void>;
}

export type CallForeground = ReturnType<typeof createCallForeground>;

const IDLE: CallForegroundStatus = { running: false, failed: false, notificationsDisabled: false };

/**
 * What a call needs from the phone besides sound and picture: a ringtone, a ringback tone for the
 * caller, and a service that keeps the app alive in the background. Nothing here throws, because a
 * call works without it. Android wants to know what the service uses:
 *
 *     while the phone rings ................ the loudspeaker, or Android 17 mutes the app
 *     during the call ...................... the microphone, and in a video call the camera
 *     without the microphone permission .... only the loudspeaker, until the user allows more
 */
export function createCallForeground(ports: CallForegroundPorts) {
  const { callService, ringtone, ringback } = ports.native;
  let status = IDLE;
  /**
   * What the foreground service may use, such as the microphone. Null before the start and after a
   * stop, but not after an error, because the service may still run then.
   */
  let uses: native.CallNotification['uses'] | null = null;
  let shown: CallText | null = null;
  /**
   * Stands for the last start or stop of the foreground service, so that an earlier start that
   * finishes late is ignored.
   */
  let run = {};
  let isRinging = false;
  /**
   * A queue for starting and stopping the foreground service. Without it, a slow start could come
   * after the stop.
   */
  const inTurn = createQueue();

  async function start(call: CallText, toUse: native.CallNotification['uses']): Promise<void> {
    uses = toUse;
    shown = call;
    const notification = { ...call, channel: t('通话'), uses: toUse };
    await inTurn(async () => callService?.start(notification));
  }

  async function stopService(): Promise<void> {
    if (!uses) return;
    uses = null;
    const stopped = inTurn(async () => callService?.stop());
    await stopped.catch(logFailure('[foreground] 停前台服务失败:'));
  }

  async function stopRing(): Promise<void> {
    pushLog('call', 'info', 'stop ring', { ctx: { wasRinging: isRinging } });
    isRinging = false;
    await ringtone.stop().catch(logFailure('[foreground] 停来电铃声失败:'));
  }

  async function stopRingback(): Promise<void> {
    await ringback.stop().catch(logFailure('[foreground] 停回铃音失败:'));
  }

  /**
   * Updates the notification, because the foreground service starts before the peer's name is
   * known.
   */
  async function rename(call: CallText): Promise<void> {
    if (!uses || (shown?.title === call.title && shown.text === call.text)) return;
    await start(call, uses).catch(logFailure('[foreground] 更新通话通知失败:'));
  }

  async function begin(wanted: ForegroundCall): Promise<void> {
    const { withCamera, ringing = false, micGranted = true, ...call } = wanted;
    const { running } = status;
    // Android 14 kills an app whose foreground service declares that it uses the microphone without
    // having the permission.
    const toTalk = !micGranted ? 'loudspeaker' : withCamera ? 'camera' : 'microphone';
    const upgrade = running && !ringing && micGranted && uses === 'loudspeaker';
    const ctx = { ringing, camera: withCamera, running, upgrade };
    pushLog('call', 'info', 'fgs begin', { ctx });
    if (running && !upgrade) return ringing ? undefined : rename(call);
    if (!callService) return console.log('[foreground] 当前平台无前台服务,跳过');

    const current = {};
    run = current;
    if (!ringing && !ports.isInFront()) {
      // Android 14 kills an app whose foreground service starts to use the microphone while the app
      // is in the background.
      void ports.untilInFront().then(() => (run === current ? begin(wanted) : undefined));
      return;
    }
    status = { ...IDLE, running: true };
    try {
      await start(call, ringing ? 'loudspeaker' : toTalk);
      await ports.requestNotificationPermission();
      if ((await callService.areNotificationsEnabled()) || run !== current) return;
      console.warn('[foreground] 通知被关闭 —— 前台服务仍在跑,但用户看不到回到通话的入口');
      status = { ...IDLE, running: true, notificationsDisabled: true };
    } catch (error) {
      logFailure('[foreground] 起前台服务失败,通话切后台可能被杀:')(error);
      if (run === current) status = { ...IDLE, failed: true, reason: messageOf(error) };
    }
  }

  return {
    getStatus: (): CallForegroundStatus => status,

    /**
     * Starts the foreground service. Call this again when the ringing is over, so that the service
     * may use the microphone, and when the peer's name is known.
     */
    begin,

    /**
     * Lets the foreground service use the camera, too. Android allows that only while the app is in
     * the foreground.
     */
    async updateCamera(cameraOn: boolean, call: CallText): Promise<void> {
      if (!status.running || !cameraOn || uses === 'camera' || uses === 'loudspeaker') return;
      if (!ports.isInFront()) {
        return console.log(
          '[foreground] app in background, FGS type left as is (no CAMERA re-type)',
        );
      }
      await start(call, 'camera').catch(logFailure('[foreground] 更新前台服务类型失败:'));
    },

    async ring(sound = true, vibrate = true): Promise<void> {
      pushLog('call', 'info', 'ring', { ctx: { sound, vibrate, already: isRinging } });
      if (isRinging) return;
      isRinging = true;
      try {
        await ringtone.start({ sound, vibrate, title: t('来电') });
      } catch (error) {
        isRinging = false;
        pushLog('call', 'warn', 'ring failed', { ctx: { err: messageOf(error).slice(0, 160) } });
        logFailure('[foreground] 响铃失败:')(error);
      }
    },
    stopRing,

    /** Plays the tone that the caller hears while the peer's phone rings. */
    async ringback(speaker: boolean, meetingId: string): Promise<void> {
      pushLog('voip', 'info', '主叫回铃音:开始', { ctx: { speaker, meetingId } });
      await ringback.start(speaker).catch((error) => {
        pushLog('voip', 'warn', `回铃音失败:${messageOf(error)}`, { cat: 'bug' });
        logFailure('[foreground] 回铃音失败:')(error);
      });
    },
    async setRingbackSpeaker(speaker: boolean): Promise<void> {
      pushLog('voip', 'info', '回铃音:切出口', { ctx: { on: speaker } });
      await ringback.setSpeaker(speaker).catch(logFailure('[foreground] 切回铃音出口失败:'));
    },
    stopRingback,

    /**
     * Stops the sounds and the foreground service at once, because a later stop could silence the
     * next call.
     */
    async end(): Promise<void> {
      pushLog('call', 'info', 'fgs end', { ctx: { running: status.running } });
      run = {};
      status = IDLE;
      await Promise.all([stopRing(), stopRingback(), stopService()]);
    },
  };
}

export const callForeground = createCallForeground({
  native,
  requestNotificationPermission: requestNotificationPermissionBestEffort,
  isInFront: () => appState.current === 'active',
  untilInFront,
});
