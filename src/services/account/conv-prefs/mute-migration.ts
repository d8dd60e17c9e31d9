interface LegacyMute {
  sessionId?: string | null;
  muted?: boolean;
}

/**
 * Earlier versions of the app noted only on the device which conversations have their notifications
 * turned off. Returns those about which the user's other devices still notify.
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
