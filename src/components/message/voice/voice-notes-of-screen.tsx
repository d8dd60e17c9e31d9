import { useFocusEffect } from 'expo-router';
import { createContext, type ReactNode, useState } from 'react';
import { createVoiceNotes } from '@/services/media/voice-notes';

/** Outside of `VoiceNotesOfScreen`, a voice note stops when its row is no longer drawn. */
export const VoiceNotes = createContext(createVoiceNotes());

/** Lets the voice notes of a list play until the user leaves the screen. */
export function VoiceNotesOfScreen({ children }: { children: ReactNode }) {
  const [notes] = useState(createVoiceNotes);
  useFocusEffect(notes.enterScreen);
  return <VoiceNotes value={notes}>{children}</VoiceNotes>;
}
