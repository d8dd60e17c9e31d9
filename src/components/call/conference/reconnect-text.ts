import type { t } from '@/i18n/i18n';
import type { ConferenceState } from '@/services/conference/conference-store';

/**
 * Whether this device has lost its connection. If so, it knows nothing about the connections of
 * others.
 */
export const isSelfReconnecting = ({ conn, members }: ConferenceState): boolean =>
  conn === 'reconnecting' || members.some(({ isSelf, mediaLost }) => isSelf && mediaLost);

/**
 * Says who has lost the connection, or else that somebody's is weak. The user's own connection
 * comes first, and the host's second.
 */
export function reconnectText(conference: ConferenceState, translate: typeof t): string | null {
  const { members, hostDid } = conference;
  if (isSelfReconnecting(conference)) return translate('正在重连…');
  const away = members.filter(({ isSelf, reconnecting }) => !isSelf && reconnecting);
  const [first] = away;
  // After an outage of the meeting's server, it misses this device as well as the others.
  const isMissed = members.some(({ isSelf, reconnecting }) => isSelf && reconnecting);
  if (first && isMissed) return translate('正在重连…');
  if (away.some(({ did }) => did === hostDid)) return translate('主持人正在重连…');
  if (first) return translate('{name} 正在重连…', { name: first.name });
  return members.some(({ weak }) => weak) ? translate('网络信号弱') : null;
}
