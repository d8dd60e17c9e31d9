import { createQueue } from '@/lib/queue';
import type { loadAudioSession } from '@/platform/calls/sfu-media';
import { measureCallStep } from '@/services/call-media/call-step-timing';

/**
 * Starts and stops the phone's audio mode for calls. Each start or stop waits for the previous one,
 * even if the call has ended in the meantime.
 */
export function createCallAudioSession(load: typeof loadAudioSession) {
  const inTurn = createQueue();
  let starting: Promise<boolean> | null = null;

  return {
    isOn: (): boolean => starting !== null,

    /**
     * Starts the phone's audio mode for calls. If that was already done, returns the result of the
     * first start, and `isLoud` has no effect.
     */
    start(meetingId: string, isLoud = false): Promise<boolean> {
      if (starting) return starting;
      const start = inTurn(() =>
        measureCallStep(meetingId, 'audio_session', async () => {
          await (await load()).start(isLoud);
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
          // An audio session that failed to start doesn't have to be stopped.
          if (await started?.catch(() => false)) await (await load()).stop();
        });
      } catch (error) {
        // The audio session couldn't be stopped, so it still counts as started, and the next `stop`
        // tries again.
        starting ??= started;
        throw error;
      }
    },
  };
}

export type CallAudioSession = ReturnType<typeof createCallAudioSession>;
