import type { AudioOutput } from '@/services/call/device-controller';
import type { CallState } from '@/services/call/manager/call-manager-types';
import type { CallStoreState } from './call-store-state';

export type CallDevices = ReturnType<typeof createCallDevices>;

/** Microphone and loudspeaker of the call. The camera has rules of its own. */
export function createCallDevices(state: Pick<CallStoreState, 'machines'>) {
  let started: { meetingId: string; done: Promise<void> } | null = null;
  /** Chosen before there was anything to hear. */
  let chosenOutput: AudioOutput | undefined;

  return {
    /** Once for each call: they start while it connects, and are wanted again once it is live. */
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

    /** Keeps the output for when the devices start. */
    chooseOutput(output: AudioOutput): void {
      chosenOutput = output;
    },

    /** There is no call any more. */
    reset(): void {
      chosenOutput = undefined;
      state.machines()?.devices.resetState();
    },
  };
}
