import { useFocusEffect } from 'expo-router';
import { useCallback, useContext, useState, useSyncExternalStore } from 'react';
import { NOBODY } from '@/lib/received-values';
import { useLasting } from '@/lib/use-lasting';
import { createAudioPlayer } from '@/platform/media/audio-player';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { readableLocalVideo } from '@/services/media/local-video';
import { createVoiceNote } from '@/services/media/voice-note';
import { prepareVoicePlaybackUri } from '@/services/media/voice-playback';
import { currentIdentity } from '@/state/accounts';
import { VoiceNotes } from './voice-notes-of-screen';

/** Lets the user play a message's voice note. It stops when they leave the screen. */
export function useVoiceNote(id: MessageRowId, { ref, mime }: MediaFrame, localUri?: string) {
  const notes = useContext(VoiceNotes);
  const lasting = useLasting({
    async find(isCurrent: () => boolean): Promise<string | null> {
      const own = localUri && readableLocalVideo(localUri);
      if (own || !ref) return own || null;
      return prepareVoicePlaybackUri(currentIdentity() ?? NOBODY, ref, mime, isCurrent);
    },
  });
  const [note] = useState(
    () => notes.find(id) ?? createVoiceNote({ ...lasting, createPlayer: createAudioPlayer }),
  );
  useFocusEffect(useCallback(() => notes.enterRow(id, note), [notes, id, note]));
  return { ...useSyncExternalStore(note.state.subscribe, note.state.get), toggle: note.toggle };
}
