import { useCallElapsed } from '@/components/call/hooks/use-call-elapsed';
import { HeaderLine, MeetingHeader } from '@/components/call/meeting-header';
import { useT } from '@/i18n/i18n';
import { participantsLine } from '@/services/chat/view/meeting-view';
import type { ConferenceState } from '@/services/conference/conference-store';
import { displayName, useConversations } from '@/state/chats';

interface Props {
  conference: ConferenceState;
  joined: boolean;
  onMinimize: () => void;
  onMore: () => void;
}

export function ConferenceHeader({ conference, joined, onMinimize, onMore }: Props) {
  const t = useT();
  const group = useConversations().find(({ groupId }) => groupId === conference.groupId);
  return (
    <MeetingHeader
      title={group ? displayName(group) : t('群会议')}
      minimizeLabel="缩小"
      onMinimize={onMinimize}
      onMore={joined ? onMore : undefined}
    >
      {joined && <Attendance conference={conference} />}
    </MeetingHeader>
  );
}

/** A separate component, so that only this line renders every second and not the whole header. */
function Attendance({ conference: { members, startedAt } }: { conference: ConferenceState }) {
  const elapsedMs = useCallElapsed(startedAt);
  return <HeaderLine>{participantsLine(members.length, elapsedMs)}</HeaderLine>;
}
