import { type AudioMode, type AudioPlayer, createAudioPlayer } from 'expo-audio';
import { Platform, Vibration } from 'react-native';
import phone from 'react-native-incall-manager';
import notifications, {
  AndroidCategory,
  AndroidForegroundServiceType,
  AndroidImportance,
  AuthorizationStatus,
} from 'react-native-notify-kit';
import ringbackSound from '@/assets/sounds/ringback.wav';
import ringtoneSound from '@/assets/sounds/ringtone.wav';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { appState } from '@/platform/app-state';
import {
  arrangeSound,
  endPlayer,
  isMicrophoneTaken,
  setSoundMode,
  startPlayer,
} from '@/platform/media/sound-mode';
import { RING_PULSES } from './ring-pulses';

export interface CallNotification {
  title: string;
  text: string;
  /** The name under which the phone's settings list the app's call notifications. */
  channel: string;
  /** What the app may use in the background. */
  uses: 'loudspeaker' | 'microphone' | 'camera';
}

/**
 * Keeps the app alive while the user is in another app, and shows a notification that leads back to
 * the call.
 */
export interface CallService {
  /**
   * Shows the notification and keeps the app alive. Call this again during the call to change the
   * notification, or what the app may use in the background, such as the camera.
   */
  start(notification: CallNotification): Promise<void>;
  stop(): Promise<void>;
  areNotificationsEnabled(): Promise<boolean>;
}

const CHANNEL = 'call_ongoing_v1';
const NOTIFICATION = 'ongoing-call';

const { FOREGROUND_SERVICE_TYPE_MICROPHONE, FOREGROUND_SERVICE_TYPE_CAMERA } =
  AndroidForegroundServiceType;

/** A video call needs the microphone as well as the camera. */
const SERVICE_TYPES: Record<CallNotification['uses'], AndroidForegroundServiceType[]> = {
  loudspeaker: [AndroidForegroundServiceType.FOREGROUND_SERVICE_TYPE_MEDIA_PLAYBACK],
  microphone: [FOREGROUND_SERVICE_TYPE_MICROPHONE],
  camera: [FOREGROUND_SERVICE_TYPE_MICROPHONE, FOREGROUND_SERVICE_TYPE_CAMERA],
};

/**
 * The task of the foreground service. Until it ends, the app's timers run in the background too, so
 * it must end with the call.
 */
const task = { isWanted: false, end: () => {} };

/**
 * Whether the foreground service has really started. Its package crashes the app if it has to stop
 * a service that the system refused to start.
 */
let isRunning = false;

const androidService: CallService = {
  async start({ title, text, channel, uses }) {
    task.isWanted = true;
    await notifications.createChannel({
      id: CHANNEL,
      name: channel,
      importance: AndroidImportance.LOW,
    });
    notifications.registerForegroundService(
      () =>
        new Promise((resolve) => {
          if (task.isWanted) task.end = resolve;
          else resolve();
        }),
    );
    await notifications.displayNotification({
      id: NOTIFICATION,
      title,
      body: text,
      android: {
        channelId: CHANNEL,
        category: AndroidCategory.CALL,
        smallIcon: 'ic_notification',
        ongoing: true,
        asForegroundService: true,
        foregroundServiceTypes: SERVICE_TYPES[uses],
        pressAction: { id: 'default', launchActivity: 'default' },
      },
    });
    isRunning = true;
  },
  async stop() {
    task.isWanted = false;
    if (!isRunning) return;
    isRunning = false;
    await notifications.stopForegroundService().finally(() => task.end());
  },
  async areNotificationsEnabled() {
    const { authorizationStatus } = await notifications.getNotificationSettings();
    return authorizationStatus !== AuthorizationStatus.DENIED;
  },
};

/** Only Android needs this service. An iPhone keeps an app alive as long as its call has sound. */
export const callService: CallService | null = Platform.OS === 'android' ? androidService : null;

interface Ringtone {
  /**
   * If Android mutes the app, a notification with this title rings instead. Without a title, the
   * phone then only vibrates.
   */
  start(manner: { sound: boolean; vibrate: boolean; title?: string }): Promise<void>;
  stop(): Promise<void>;
}

const RINGING = 'ringing-call';
const RINGING_CHANNEL = 'call_ringing_v1';
/** Android ends the ringing after this time, even if the app has died meanwhile. */
const LONGEST_RINGING_MS = 70_000;
const FIRST_ANDROID_THAT_MUTES = 35;

/**
 * A queue for showing and removing the notification that rings for a muted app. Without it, one that
 * is shown late could ring on after its call.
 */
const inTurn = createQueue();

/**
 * Rings at the volume of the phone's ringer, which may be silent. `plugins/own-ringtone` adds the
 * sound file.
 */
const androidRingtone: Ringtone = {
  async start({ sound, vibrate, title }) {
    if (sound) phone.startRingtone('_BUNDLE_', vibrate ? [0, ...RING_PULSES] : [], 'default', 0);
    else if (vibrate) Vibration.vibrate([0, ...RING_PULSES]);
    if (!sound || !title || !mayBeMuted()) return;
    // The ringtone has just asked the same, but its package doesn't tell the answer.
    const answer = phone.requestAudioFocus();
    // Nobody waits for this, because a call's push has to fetch the invite meanwhile.
    inTurn(async () => {
      if ((await answer) === 'AUDIOFOCUS_REQUEST_FAILED') await ringByNotification(title);
    }).catch(logFailure('[call] muted, and no notification rings:'));
  },
  async stop() {
    Vibration.cancel();
    phone.stopRingtone();
    // The notification may come from an earlier process, which died while the phone rang. Nobody
    // waits for this, because an answered call begins only when this function has ended.
    inTurn(() => notifications.cancelDisplayedNotification(RINGING)).catch(
      logFailure('[call] ringing notification not removed:'),
    );
    // `stopRingtone` returns no promise, but the package runs its functions in order. So when this
    // one resolves, the phone's sound is back as it was before the ringing.
    await phone.abandonAudioFocus();
  },
};

/**
 * Since Android 15, an app in the background may only play sounds while it has a foreground
 * service, and for a few seconds after the user has left it. In Android 15 itself, a service that
 * was started in the background gives no such right, as when a push has woken the app for a call.
 */
const mayBeMuted = (): boolean =>
  Number(Platform.Version) >= FIRST_ANDROID_THAT_MUTES &&
  appState.current !== 'active' &&
  (!isRunning || Number(Platform.Version) === FIRST_ANDROID_THAT_MUTES);

/**
 * Rings instead of the ringtone, which only vibrates if Android refuses its sound. This is not the
 * notification that names the caller, because that one is shown again with new texts and disappears
 * when the user opens the app. Both would end its sound.
 */
async function ringByNotification(title: string): Promise<void> {
  await notifications.createChannel({
    ...{ id: RINGING_CHANNEL, name: title },
    ...{ sound: 'incallmanager_ringtone', vibration: false },
  });
  await notifications.displayNotification({
    id: RINGING,
    title,
    android: {
      channelId: RINGING_CHANNEL,
      category: AndroidCategory.CALL,
      smallIcon: 'ic_notification',
      loopSound: true,
      timeoutAfter: LONGEST_RINGING_MS,
    },
  });
}

const iosRingtone: Ringtone = {
  async start({ sound, vibrate }) {
    if (vibrate) Vibration.vibrate([0, 900, 1100], true);
    if (!sound || isMicrophoneTaken()) return;
    await ringtonePlayer.start({
      playsInSilentMode: false,
      // An iPhone plays sounds in the background only if they ignore its silent mode.
      shouldPlayInBackground: false,
      interruptionMode: 'doNotMix',
    });
  },
  async stop() {
    Vibration.cancel();
    ringtonePlayer.stop();
  },
};

/** Stays silent if the phone is in silent mode. */
export const ringtone = Platform.OS === 'android' ? androidRingtone : iosRingtone;

/** The tone that the caller hears while the other phone rings. */
export const ringback = {
  start: (speaker: boolean): Promise<void> => ringbackPlayer.start(toOutput(speaker)),
  setSpeaker: (speaker: boolean): Promise<void> => setSoundMode(toOutput(speaker)),
  async stop(): Promise<void> {
    // The ringback tone may have used the earpiece, where later sounds must not play.
    if (ringbackPlayer.stop()) await arrangeSound('recorded');
  },
};

const ringtonePlayer = createLoop(ringtoneSound);
const ringbackPlayer = createLoop(ringbackSound);

/**
 * On an iPhone, the ringback tone plays through the earpiece only if the app may also record, and
 * other apps' music has to be paused explicitly. On Android, the call takes over the phone's sound
 * while the other phone still rings. This would pause the tone if the tone didn't allow mixing.
 */
const toOutput = (speaker: boolean): Partial<AudioMode> => ({
  playsInSilentMode: true,
  shouldPlayInBackground: true,
  interruptionMode: Platform.OS === 'ios' ? 'doNotMix' : 'mixWithOthers',
  allowsRecording: true,
  shouldRouteThroughEarpiece: !speaker,
});

function createLoop(sound: number | string) {
  let player: AudioPlayer | undefined;
  /**
   * Identifies the latest start of the ringtone or ringback tone, and is `undefined` after `stop`.
   * A start that was overtaken by a later one notices this and gives up.
   */
  let run: object | undefined;

  return {
    async start(mode: Partial<AudioMode>): Promise<void> {
      const current = {};
      run = current;
      await setSoundMode(mode);
      if (run !== current) return;
      player ??= createAudioPlayer(sound, { keepAudioSessionActive: true });
      player.loop = true;
      startPlayer(player);
    },
    /** Stops the ringtone or ringback tone. Returns whether it had been started. */
    stop(): boolean {
      const wasOn = run !== undefined;
      run = undefined;
      if (player) endPlayer(player);
      player = undefined;
      return wasOn;
    },
  };
}
