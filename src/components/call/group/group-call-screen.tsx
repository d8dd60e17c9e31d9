import { router } from 'expo-router';
import { useEffect } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ConferenceControlRow } from '@/components/call/conference/conference-control-row';
import { ConferenceMemberRow } from '@/components/call/conference/conference-member-row';
import { ConferenceVideoTile } from '@/components/call/conference/conference-video-tile';
import { useCallElapsed } from '@/components/call/hooks/use-call-elapsed';
import { HeaderLine, MeetingHeader } from '@/components/call/meeting-header';
import { MemberCard } from '@/components/call/member-card';
import { AppText } from '@/components/ui/app-text';
import { usePersonName, usePersonNameResolver } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { callActions, useCallState, useDeviceState } from '@/services/call/device-store/call-store';
import { formatCallDuration } from '@/services/call/view/call-texts';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { R, S, T } from '@/theme/tokens';

/** The screen of a call that began with two people and that others have joined. */
export function GroupCallScreen() {
  const { top, bottom } = useSafeAreaInsets();
  const { phase, meetingId, peerDid, participants } = useCallState();
  const { micOn, cameraOn } = useDeviceState();
  const { whenInFront } = useFrontScreen();
  const featured = participants.find(({ isLocal }) => !isLocal)?.did ?? peerDid;
  const name = usePersonName(featured);

  const isOver = phase === 'idle';
  useEffect(() => {
    if (isOver) whenInFront(goBack);
  }, [isOver, whenInFront]);

  const { toggleCamera, toggleMic } = callActions;
  const leave = () => void callActions.hangup(meetingId);
  return (
    <View style={[styles.page, { paddingTop: top }]}>
      <Header />
      <ScrollView
        showsVerticalScrollIndicator={false}
        contentContainerStyle={[styles.content, { paddingBottom: 300 + bottom }]}
      >
        <ConferenceVideoTile
          {...{ did: featured, profileDid: featured, name, isSelf: false }}
          {...{ micOn: true, speaking: false, muted: false }}
          mirror={false}
        />
        <Participants />
        <AppText style={styles.note}>1v1 邀请他人后已转为群通话</AppText>
      </ScrollView>
      <ConferenceControlRow
        controls={{ cameraOn, toggleCamera, micOn, isMutedByHost: false, toggleMic, leave }}
        micOffLabel="您已静音"
      />
    </View>
  );
}

function Header() {
  const t = useT();
  return (
    <MeetingHeader title={t('群通话')} minimizeLabel="缩小通话窗口" onMinimize={goBack}>
      <Attendance />
    </MeetingHeader>
  );
}

/**
 * Shows the number of participants and the call's duration. It is a separate component, so that the
 * rest of the screen doesn't render every second.
 */
function Attendance() {
  const t = useT();
  const { phase, connectedAt, participants } = useCallState();
  const isTalking = phase === 'connected' || phase === 'rekeying';
  const duration = formatCallDuration(useCallElapsed(isTalking ? connectedAt : undefined));
  const counts = { length: participants.length, duration };
  return <HeaderLine>{t('{length} 人参与 / {duration}', counts)}</HeaderLine>;
}

/**
 * Calls that began with two people don't report who is speaking, so everybody except the user is
 * shown as speaking.
 */
function Participants() {
  const nameOf = usePersonNameResolver();
  const { participants } = useCallState();
  return (
    <MemberCard addLabel="邀请其他成员" onAdd={() => router.push('/call/invite')}>
      {participants.map(({ did, isLocal }) => (
        <ConferenceMemberRow
          key={did}
          member={{
            ...{ did, profileDid: did, name: nameOf(did) },
            ...{ isSelf: isLocal, speaking: !isLocal, ...SILENT },
          }}
        />
      ))}
    </MemberCard>
  );
}

const SILENT = {
  micOn: false,
  videoOn: false,
  locallyMuted: false,
  mutedByHost: false,
  reconnecting: false,
  weak: false,
  mediaLost: false,
};

const styles = StyleSheet.create({
  page: { backgroundColor: ConfColors.bg, flex: 1 },
  content: { gap: ConfMetrics.videoRowGap, paddingHorizontal: ConfMetrics.padH },
  note: {
    ...T.caption,
    alignSelf: 'center',
    backgroundColor: ConfColors.addBg,
    borderRadius: R.pill,
    color: ConfColors.subText,
    paddingHorizontal: S.md,
    paddingVertical: S.xs,
  },
});
