import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { CallReconnectPill } from '@/components/call/call-pills';
import { AppText } from '@/components/ui/app-text';
import { Toast } from '@/components/ui/toast';
import { usePersonName } from '@/hooks/use-person';
import { useRouteParams } from '@/hooks/use-route-params';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { conferenceState } from '@/services/conference/conference-store';
import { pendingInvite } from '@/services/conference/invites/pending-conference-invites';
import { ConfColors } from '@/theme/call-design';
import { R, S, T } from '@/theme/tokens';
import { ConferenceAnsweredElsewhere } from './conference-answered-elsewhere';
import { ConferenceChoiceRow, ConferenceControlRow } from './conference-control-row';
import { type ConferenceDialog, ConferenceDialogs } from './conference-dialogs';
import { ConferenceHeader } from './conference-header';
import { ConferenceJoinNotice } from './conference-join-notice';
import { ConferenceJoining } from './conference-joining';
import { ConferenceListView } from './conference-list-view';
import { ConferenceStage } from './conference-stage';
import { useConferenceControls } from './hooks/use-conference-controls';
import { useConferenceExit } from './hooks/use-conference-exit';
import { useConferenceJoin } from './hooks/use-conference-join';
import { useConferenceMembers } from './hooks/use-conference-members';
import { useShownConference } from './hooks/use-shown-conference';
import { isSelfReconnecting, reconnectText } from './reconnect-text';

/**
 * The screen of a group meeting, for its host, for invited members, and for returning to a running
 * meeting.
 */
export function ConferenceScreen() {
  const { meetingId, returnTo } = useRouteParams<'meetingId' | 'returnTo'>();
  // Whether an invitation has led to this screen. It is decided only once, because joining removes
  // the invitation. After a reload of the page during a meeting, the app itself creates one that
  // leads back into it, for the host, too.
  const [isInvited] = useState(
    () => conferenceState().seededFromInvite || pendingInvite()?.invite.meetingId === meetingId,
  );
  const t = useT();
  const { top, bottom } = useSafeAreaInsets();
  const [toast, showToast] = useToast();
  const [dialog, setDialog] = useState<ConferenceDialog | null>(null);

  const shown = useShownConference(meetingId);
  const { conference, isElsewhere } = shown;
  const self = conference.members.find(({ isSelf }) => isSelf);
  const isVideo = conference.mediaType === 'video';
  const isHost = self !== undefined && self.did === conference.hostDid;

  const controls = useConferenceControls(conference, showToast);
  const { openPreview } = controls;
  const way = useConferenceJoin({
    ...{ shown, isInvited, showToast },
    onConnected: () => void (isVideo && openPreview()),
  });
  const { joined } = way;
  const people = useConferenceMembers({ conference, joined, isHost, showToast });
  const exit = useConferenceExit({ shown, isInvited, joined, returnTo });

  if (way.isEntering) return <ConferenceJoining />;

  const { stageDid, setStageDid, openMenu } = people;
  const isStaged = stageDid !== null && joined && !isElsewhere;
  const linkText = joined ? reconnectText(conference, t) : null;
  const { notice } = conference;
  return (
    <View style={[styles.page, !isStaged && { paddingTop: top }]}>
      {isStaged ? (
        <ConferenceStage
          members={conference.members.map((member) =>
            member.isSelf || !isSelfReconnecting(conference)
              ? member
              : { ...member, reconnecting: true },
          )}
          stageDid={stageDid}
          micOn={controls.micOn}
          cameraOn={controls.cameraOn}
          cameraFacing={conference.cameraFacing}
          speakerOn={controls.isSpeakerOn}
          speakerDisabled={controls.isSpeakerFixed}
          micMutedByHost={controls.isMutedByHost}
          bottomInset={bottom}
          onPickStage={setStageDid}
          onLongPressThumb={openMenu}
          onToggleSpeaker={() => void controls.toggleSpeaker()}
          onToggleCamera={controls.toggleCamera}
          onToggleMic={controls.toggleMic}
          onLeave={() => setDialog('end')}
          onBack={() => setStageDid(null)}
          onMore={() => setDialog('more')}
        />
      ) : (
        <>
          <ConferenceHeader
            {...{ conference, joined }}
            onMinimize={exit.minimize}
            onMore={() => setDialog('more')}
          />
          <ConferenceListView {...{ conference, joined, isHost, controls, people }}>
            {!joined && <Invitation did={conference.inviterDid} isVideo={isVideo} />}
          </ConferenceListView>
          {joined ? (
            <ConferenceControlRow controls={controls} />
          ) : (
            <ConferenceChoiceRow
              isJoining={way.isJoining}
              onIgnore={way.ignore}
              onJoin={() => void way.join()}
            />
          )}
        </>
      )}
      {notice && (
        <View style={[styles.notice, { top: top + 71 }]}>
          <ConferenceJoinNotice {...notice} />
        </View>
      )}
      {linkText && (
        <View
          style={[styles.notice, { bottom: bottom + (isStaged ? ABOVE_STRIP : ABOVE_CONTROLS) }]}
        >
          <View style={styles.link}>
            <CallReconnectPill text={linkText} />
          </View>
        </View>
      )}
      <ConferenceDialogs
        {...{ conference, isHost, controls, people }}
        open={dialog}
        onChange={setDialog}
        memberMenuAnchor={isStaged ? { bottom: 201 + bottom, left: 133 } : undefined}
        isFull={way.isFull}
        onLeaveFullRoom={way.leaveFullRoom}
      />
      {isElsewhere && meetingId && (
        <ConferenceAnsweredElsewhere
          focused={exit.isInFront}
          onElapsed={() => exit.leaveElsewhere(meetingId)}
        />
      )}
      <Toast {...toast} />
    </View>
  );
}

interface InvitationProps {
  /** Whom the encrypted invitation proves. A link to this screen can't name anybody. */
  did: Did;
  isVideo: boolean;
}

const Invitation = ({ did, isVideo }: InvitationProps) => {
  const t = useT();
  const name = usePersonName(did);
  return (
    <AppText raw role="alert" style={styles.invitation}>
      {t(isVideo ? '{name} 邀请你加入视频会议' : '{name} 邀请你加入语音会议', { name })}
    </AppText>
  );
};

const ABOVE_CONTROLS = 210;
const ABOVE_STRIP = 262;

const styles = StyleSheet.create({
  page: { backgroundColor: ConfColors.bg, flex: 1 },
  notice: { left: 0, pointerEvents: 'none', position: 'absolute', right: 0 },
  /**
   * The notice about a lost connection needs a background of its own, because it may lie on top of
   * members.
   */
  link: { alignSelf: 'center', backgroundColor: ConfColors.bg, borderRadius: R.pill },
  invitation: { ...T.body, color: ConfColors.subText, marginTop: S.lg, textAlign: 'center' },
});
