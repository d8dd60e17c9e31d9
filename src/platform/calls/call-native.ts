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
  /** Under this name the user finds its settings. */
  channel: string;
  /** What the app may use in the background. An incoming call needs nothing while it rings. */
  uses: 'nothing' | 'loudspeaker' | 'microphone' | 'camera';
}

/** Keeps the app alive while the user is elsewhere, and shows the way back to the call. */
export interface CallService {
  /** Also changes what is shown and used. */
  start(notification: CallNotification): Promise<void>;
  stop(): Promise<void>;
  areNotificationsEnabled(): Promise<boolean>;
}

const CHANNEL = 'call_ongoing_v1';
const NOTIFICATION = 'ongoing-call';

const { FOREGROUND_SERVICE_TYPE_MICROPHONE, FOREGROUND_SERVICE_TYPE_CAMERA } =
  AndroidForegroundServiceType;

/** The camera needs the microphone beside it. */
const SERVICE_TYPES: Record<CallNotification['uses'], AndroidForegroundServiceType[]> = {
  nothing: [AndroidForegroundServiceType.FOREGROUND_SERVICE_TYPE_SHORT_SERVICE],
  loudspeaker: [AndroidForegroundServiceType.FOREGROUND_SERVICE_TYPE_MEDIA_PLAYBACK],
  microphone: [FOREGROUND_SERVICE_TYPE_MICROPHONE],
  camera: [FOREGROUND_SERVICE_TYPE_MICROPHONE, FOREGROUND_SERVICE_TYPE_CAMERA],
};

/** While it waits, the app's timers go on without a screen. They would for good if it never ended. */
const task = { isWanted: false, end: () => {} };

/** Told to stop a service that the system has refused, the package ends the app. */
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

/** Only Android has one: iPhones let a call live by its sound. */
export const callService: CallService | null = Platform.OS === 'android' ? androidService : null;

interface Ringtone {
  start(manner: { sound: boolean; vibrate: boolean }): Promise<void>;
  stop(): Promise<void>;
}

/** Has the volume of the phone's ringer, which may be silent. `plugins/own-ringtone` adds the sound. */
const androidRingtone: Ringtone = {
  async start({ sound, vibrate }) {
    if (sound) phone.startRingtone('_BUNDLE_', vibrate ? [0, ...RING_PULSES] : [], 'default', 0);
    else if (vibrate) Vibration.vibrate([0, ...RING_PULSES]);
  },
  async stop() {
    Vibration.cancel();
    phone.stopRingtone();
    // The package answers only this, and in turn: by then it has put the phone's sound back as it was.
    await phone.abandonAudioFocus();
  },
};

const iosRingtone: Ringtone = {
  async start({ sound, vibrate }) {
    if (vibrate) Vibration.vibrate([0, 900, 1100], true);
    if (!sound || isMicrophoneTaken()) return;
    await ringtonePlayer.start({
      playsInSilentMode: false,
      // An iPhone takes the silent mode only without this.
      shouldPlayInBackground: false,
      interruptionMode: 'doNotMix',
    });
  },
  async stop() {
    Vibration.cancel();
    ringtonePlayer.stop();
  },
};

/** Obeys the silent mode of the phone. */
export const ringtone = Platform.OS === 'android' ? androidRingtone : iosRingtone;

/** What a caller hears while it rings at the other side. */
export const ringback = {
  start: (speaker: boolean): Promise<void> => ringbackPlayer.start(toOutput(speaker)),
  setSpeaker: (speaker: boolean): Promise<void> => setSoundMode(toOutput(speaker)),
  async stop(): Promise<void> {
    // Later sounds would come from the earpiece.
    if (ringbackPlayer.stop()) await arrangeSound('recorded');
  },
};

const ringtonePlayer = createLoop(ringtoneSound);
const ringbackPlayer = createLoop(ringbackSound);

/**
 * An iPhone has its earpiece only for who may also record, and other apps' music would go on through the
 * call. The call takes the sound while it still rings at the other side, and Android would then pause
 * whatever doesn't mix.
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
  /** A new one for each start, none once it was stopped. */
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
    /** Answers whether it was on. */
    stop(): boolean {
      const wasOn = run !== undefined;
      run = undefined;
      if (player) endPlayer(player);
      player = undefined;
      return wasOn;
    },
  };
}
