import { router } from 'expo-router';
import { useEffect } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ConferenceControlRow } from '@/components/call/conference/conference-control-row';
import { ConferenceMemberRow } from '@/components/call/conference/conference-member-row';
import { ConferenceVideoTile } from '@/components/call/conference/conference-video-tile';
import { useCallElapsed } from '@/components/call/hooks/use-call-elapsed';
import { IconCallMinimize24, IconMemberAdd16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { usePersonName, usePersonNameResolver } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { callActions, useCallState, useDeviceState } from '@/services/call/store/call-store';
import { formatCallDuration } from '@/services/call/view/call-texts';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { FontFamily, R, S, T } from '@/theme/tokens';

/** A call between two that others have joined. */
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
    <View style={[styles.page, { paddingTop: top + 6 }]}>
      <Header />
      <ScrollView
        showsVerticalScrollIndicator={false}
        contentContainerStyle={[styles.content, { paddingBottom: 300 + bottom }]}
      >
        <ConferenceVideoTile
          {...{ did: featured, name, isSelf: false, micOn: true, speaking: false, muted: false }}
          mirror={false}
        />
        <Participants />
        <AppText style={styles.note}>1v1 邀请他人后已转为群通话</AppText>
      </ScrollView>
      <ConferenceControlRow
        controls={{ cameraOn, toggleCamera, micOn, isMutedByHost: false, toggleMic, leave }}
      />
    </View>
  );
}

function Header() {
  const t = useT();
  const { phase, connectedAt, participants } = useCallState();
  const isTalking = phase === 'connected' || phase === 'rekeying';
  const duration = formatCallDuration(useCallElapsed(isTalking ? connectedAt : undefined));
  return (
    <View style={styles.header}>
      <Pressable
        role="button"
        aria-label={t('缩小通话窗口')}
        hitSlop={S.md}
        onPress={goBack}
        style={styles.minimize}
      >
        <IconCallMinimize24 color={ConfColors.text} />
      </Pressable>
      <AppText role="heading" style={styles.title}>
        群通话
      </AppText>
      <AppText raw style={styles.sub}>
        {t('{length} 人参与 / {duration}', { length: participants.length, duration })}
      </AppText>
    </View>
  );
}

/** Nobody tells here who speaks, so all the others count as speaking. */
function Participants() {
  const nameOf = usePersonNameResolver();
  const { participants } = useCallState();
  return (
    <View style={styles.card}>
      {participants.map(({ did, isLocal }) => (
        <ConferenceMemberRow
          key={did}
          member={{ did, name: nameOf(did), isSelf: isLocal, speaking: !isLocal, ...SILENT }}
        />
      ))}
      <Pressable
        role="button"
        onPress={() => router.push('/call/invite')}
        style={({ pressed }) => [styles.invite, pressed && styles.pressed]}
      >
        <View style={styles.inviteIcon}>
          <IconMemberAdd16 size={24} color={ConfColors.text} />
        </View>
        <AppText style={styles.inviteLabel}>邀请其他成员</AppText>
      </Pressable>
    </View>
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
  header: { alignItems: 'center', marginBottom: S.lg, minHeight: 44 },
  minimize: { left: ConfMetrics.padH, position: 'absolute', top: S.sm },
  title: { color: ConfColors.text, fontFamily: FontFamily.bold, fontSize: 17, lineHeight: 22 },
  sub: { ...T.caption, color: ConfColors.subText },
  content: { gap: ConfMetrics.videoRowGap, paddingHorizontal: ConfMetrics.padH },
  card: {
    backgroundColor: ConfColors.card,
    borderRadius: ConfMetrics.cardRadius,
    gap: ConfMetrics.rowGap,
    paddingHorizontal: ConfMetrics.cardPad,
    paddingVertical: ConfMetrics.cardPadV,
  },
  invite: { alignItems: 'center', flexDirection: 'row', gap: ConfMetrics.rowAvatarGap },
  pressed: { opacity: 0.7 },
  inviteIcon: {
    alignItems: 'center',
    backgroundColor: ConfColors.addBg,
    borderRadius: ConfMetrics.avatar / 2,
    height: ConfMetrics.avatar,
    justifyContent: 'center',
    width: ConfMetrics.avatar,
  },
  inviteLabel: { ...T.menuItem, color: ConfColors.text, flexShrink: 1 },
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
