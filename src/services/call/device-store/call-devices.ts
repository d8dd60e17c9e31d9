import type { AudioOutput } from '@/services/call/device-controller';
import type { CallState } from '@/services/call/manager/call-manager-types';
import type { CallStoreState } from './call-store-state';

export type CallDevices = ReturnType<typeof createCallDevices>;

/** Microphone and loudspeaker of the call. For the camera see `call-camera`. */
export function createCallDevices(state: Pick<CallStoreState, 'machines'>) {
  let started: { meetingId: string; done: Promise<void> } | null = null;
  /** The output that the user chose before the call's sound was started. */
  let chosenOutput: AudioOutput | undefined;

  return {
    /**
     * Starts microphone and loudspeaker once for each call. Repeating it returns the same promise.
     */
    start({ meetingId, mediaType }: CallState): Promise<void> {
      if (started?.meetingId === meetingId) return started.done;
      const options = { deferCamera: true, ...(chosenOutput && { audioOutput: chosenOutput }) };
      chosenOutput = undefined;
      const done = state.machines()?.devices.start(mediaType, options) ?? Promise.resolve();
      started = { meetingId, done };
      return done;
    },

    hasStarted: (meetingId: string): boolean => started?.meetingId === meetingId,

    async stop(): Promise<void> {
      started = null;
      await state.machines()?.devices.stop();
    },

    /** Remembers whether the user wants loudspeaker or earpiece until the call's sound starts. */
    chooseOutput(output: AudioOutput): void {
      chosenOutput = output;
    },

    /**
     * After a call, resets what the screens show for microphone, camera and loudspeaker. `stop`
     * turns the devices off.
     */
    reset(): void {
      chosenOutput = undefined;
      state.machines()?.devices.resetState();
    },
  };
}
