interface LegacyMute {
  sessionId?: string | null;
  muted?: boolean;
}

/**
 * Earlier versions of the app kept mutes only on the device. Returns the conversations that the
 * user's other devices don't know to be muted.
 */
export function planMuteMigration(
  entries: readonly LegacyMute[],
  isMuted: (sessionId: string) => boolean,
): { toMute: string[]; alreadyMuted: number } {
  const muted = entries.flatMap(({ sessionId, muted }) => (muted && sessionId ? [sessionId] : []));
  const sessions = [...new Set(muted)];
  const toMute = sessions.filter((sessionId) => !isMuted(sessionId));
  return { toMute, alreadyMuted: sessions.length - toMute.length };
}
