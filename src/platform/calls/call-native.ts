import { type AudioMode, type AudioPlayer, createAudioPlayer, setAudioModeAsync } from 'expo-audio';
import { Platform, Vibration } from 'react-native';
import notifications, {
  AndroidCategory,
  AndroidForegroundServiceType,
  AndroidImportance,
  AuthorizationStatus,
} from 'react-native-notify-kit';
import ringbackSound from '@/assets/sounds/ringback.wav';
import ringtoneSound from '@/assets/sounds/ringtone.wav';

export interface CallNotification {
  title: string;
  text: string;
  /** Under this name the user finds its settings. */
  channel: string;
  /** What the app may use in the background. An incoming call needs nothing while it rings. */
  uses: 'nothing' | 'microphone' | 'camera';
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
  microphone: [FOREGROUND_SERVICE_TYPE_MICROPHONE],
  camera: [FOREGROUND_SERVICE_TYPE_MICROPHONE, FOREGROUND_SERVICE_TYPE_CAMERA],
};

const androidService: CallService = {
  async start({ title, text, channel, uses }) {
    await notifications.createChannel({
      id: CHANNEL,
      name: channel,
      importance: AndroidImportance.LOW,
    });
    // The service lives until it is stopped.
    notifications.registerForegroundService(() => new Promise(() => {}));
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
  },
  stop: () => notifications.stopForegroundService(),
  async areNotificationsEnabled() {
    const { authorizationStatus } = await notifications.getNotificationSettings();
    return authorizationStatus !== AuthorizationStatus.DENIED;
  },
};

/** Only Android has one: iPhones let a call live by its sound. */
export const callService: CallService | null = Platform.OS === 'android' ? androidService : null;

/** Obeys the silent mode of the phone. */
export const ringtone = {
  async start({ sound, vibrate }: { sound: boolean; vibrate: boolean }): Promise<void> {
    if (vibrate) Vibration.vibrate([0, 900, 1100], true);
    if (sound) await ringtonePlayer.start({ playsInSilentMode: false });
  },
  async stop(): Promise<void> {
    Vibration.cancel();
    ringtonePlayer.stop();
  },
};

/** What a caller hears while it rings at the other side. */
export const ringback = {
  start: (speaker: boolean): Promise<void> => ringbackPlayer.start(toOutput(speaker)),
  setSpeaker: (speaker: boolean): Promise<void> => setAudioModeAsync(toOutput(speaker)),
  async stop(): Promise<void> {
    ringbackPlayer.stop();
  },
};

const ringtonePlayer = createLoop(ringtoneSound);
const ringbackPlayer = createLoop(ringbackSound);

/** An iPhone has its earpiece only for who may also record. */
const toOutput = (speaker: boolean): Partial<AudioMode> => ({
  playsInSilentMode: true,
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
      await setAudioModeAsync({
        allowsRecording: false,
        shouldRouteThroughEarpiece: false,
        shouldPlayInBackground: true,
        interruptionMode: 'doNotMix',
        ...mode,
      });
      if (run !== current) return;
      player ??= createAudioPlayer(sound, { keepAudioSessionActive: true });
      player.loop = true;
      player.play();
    },
    stop(): void {
      run = undefined;
      player?.remove();
      player = undefined;
    },
  };
}
