import type { MessageRowId } from '@/services/chat/chat-records';
import type { createVoiceNote } from './voice-note';

type VoiceNote = ReturnType<typeof createVoiceNote>;

/**
 * Lets voice notes go on playing while their rows aren't drawn. A list draws only the rows around
 * its visible part, so scrolling or new messages would otherwise stop the sound.
 */
export function createVoiceNotes() {
  /** The voice notes that play while their rows aren't drawn. `leave` stops the sound. */
  const playing = new Map<MessageRowId, { note: VoiceNote; leave: () => void }>();
  let isVisible = false;

  return {
    /** For a row that is drawn again: its voice note, if that has gone on playing meanwhile. */
    find: (id: MessageRowId): VoiceNote | undefined => playing.get(id)?.note,

    /**
     * To be called when a message's row is shown, so that its voice note can play. Call the
     * returned function when the row or the screen is hidden.
     */
    enterRow(id: MessageRowId, note: VoiceNote): () => void {
      const leave = playing.get(id)?.leave ?? note.enter();
      playing.delete(id);
      return () => {
        const state = note.state.get();
        if (isVisible && (state.playing || state.loading)) playing.set(id, { note, leave });
        else leave();
      };
    },

    /**
     * To be called when the screen with the voice notes is shown. The returned function stops those
     * that still play.
     */
    enterScreen(): () => void {
      isVisible = true;
      return () => {
        isVisible = false;
        for (const { leave } of playing.values()) leave();
        playing.clear();
      };
    },
  };
}
