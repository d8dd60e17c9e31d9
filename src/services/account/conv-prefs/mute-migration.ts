interface LegacyMute {
  sessionId?: string | null;
  muted?: boolean;
}

/** Conversations were once muted without the others' devices knowing. Finds those still to be muted. */
export function planMuteMigration(
  entries: readonly LegacyMute[],
  isMuted: (sessionId: string) => boolean,
): { toMute: string[]; alreadyMuted: number } {
  const muted = entries.flatMap(({ sessionId, muted }) => (muted && sessionId ? [sessionId] : []));
  const sessions = [...new Set(muted)];
  const toMute = sessions.filter((sessionId) => !isMuted(sessionId));
  return { toMute, alreadyMuted: sessions.length - toMute.length };
}
