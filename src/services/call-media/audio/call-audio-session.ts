import { createQueue } from '@/lib/queue';
import type { loadAudioSession } from '@/platform/calls/sfu-media';
import type { measureCallStep } from '@/services/call-media/call-step-timing';

interface CallAudioSessionPorts {
  loadAudioSession: typeof loadAudioSession;
  measureCallStep: typeof measureCallStep;
}

/**
 * The phone's way of playing and recording while a call runs. Starting takes a while, and a call may
 * end before that: the queue stops it nevertheless, and before the next call starts its own.
 */
export function createCallAudioSession({
  loadAudioSession,
  measureCallStep,
}: CallAudioSessionPorts) {
  const inTurn = createQueue();
  let starting: Promise<boolean> | null = null;

  return {
    isOn: (): boolean => starting !== null,

    /** Whoever asks again meanwhile awaits the same start. */
    start(meetingId: string, isLoud = false): Promise<boolean> {
      if (starting) return starting;
      const start = inTurn(() =>
        measureCallStep(meetingId, 'audio_session', async () => {
          await (await loadAudioSession()).start(isLoud);
          return true;
        }),
      );
      starting = start;
      start.catch(() => {
        if (starting === start) starting = null;
      });
      return start;
    },

    async stop(): Promise<void> {
      const started = starting;
      starting = null;
      try {
        await inTurn(async () => {
          // One that failed to start needs no end.
          if (await started?.catch(() => false)) await (await loadAudioSession()).stop();
        });
      } catch (error) {
        // It still runs, so the next end tries again.
        starting ??= started;
        throw error;
      }
    },
  };
}

export type CallAudioSession = ReturnType<typeof createCallAudioSession>;
