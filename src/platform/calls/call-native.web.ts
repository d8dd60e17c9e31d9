import ringbackSound from '@/assets/sounds/ringback.wav';
import ringtoneSound from '@/assets/sounds/ringtone.wav';
import type * as Phones from './call-native';
import { RING_PULSES } from './ring-pulses';

/** A page lives as long as its tab. */
export const callService: typeof Phones.callService = null;

export const ringtone: typeof Phones.ringtone = {
  async start({ sound, vibrate }) {
    if (vibrate) shake(RING_PULSES);
    if (sound) await ringtonePlayer.start();
  },
  async stop() {
    shake(0);
    ringtonePlayer.stop();
  },
};

/** The browser chooses where it sounds. */
export const ringback: typeof Phones.ringback = {
  start: () => ringbackPlayer.start(),
  setSpeaker: async () => {},
  async stop() {
    ringbackPlayer.stop();
  },
};

const ringtonePlayer = createLoop(ringtoneSound);
const ringbackPlayer = createLoop(ringbackSound);

function shake(pattern: VibratePattern): void {
  // The browser refuses with an error in the console until somebody has touched the page.
  const isRefused = navigator.userActivation?.hasBeenActive === false;
  // Browsers of computers lack it.
  if (!isRefused) navigator.vibrate?.(pattern);
}

function createLoop(sound: number | string) {
  let player: HTMLAudioElement | undefined;

  return {
    /** Fails where the browser wants the user to touch the page first. */
    async start(): Promise<void> {
      player?.pause();
      const current = new Audio(String(sound));
      player = current;
      current.loop = true;
      await current.play().catch((error) => {
        // Stopping before it plays is no failure.
        if (player === current) throw error;
      });
    },
    stop(): void {
      player?.pause();
      player = undefined;
    },
  };
}
