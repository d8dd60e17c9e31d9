import { ScrollView, StyleSheet, View } from 'react-native';
import { CallControlButton } from '@/components/call/call-control-button';
import { useRecoveredRemoteVideo } from '@/components/call/hooks/use-recovered-remote-video';
import { useShrunkRow } from '@/components/call/hooks/use-shrunk-row';
import { useVideoBar } from '@/components/call/hooks/use-video-bar';
import { CallVideoView } from '@/components/call/video/call-video-view';
import {
  IconCallHangup30,
  IconCallMicOff30,
  IconCallMicOn30,
  IconCallSpeakerOn30,
  IconCallVideoOff30,
  IconCallVideoOn30,
  IconConfBack24,
  IconConfMore16,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { choosesAudioOutput } from '@/platform/audio-route';
import { Pressable } from '@/platform/views/pressable';
import { StageThumb as Thumb } from '@/services/chat/view/meeting-view';
import type { ConferenceMember } from '@/services/conference/conference-store';
import { CallColors, CallMetrics, ConfColors, ConfMetrics } from '@/theme/call-design';
import { FontFamily, R, S, T } from '@/theme/tokens';
import { ConferenceAvatar } from './conference-avatar';
import { StageThumb } from './stage-thumb';

interface Props {
  members: readonly ConferenceMember[];
  stageDid: Did;
  micOn: boolean;
  cameraOn: boolean;
  cameraFacing: 'front' | 'back';
  speakerOn: boolean;
  speakerDisabled?: boolean;
  micMutedByHost: boolean;
  /** The height at the bottom of the screen that the system uses. */
  bottomInset: number;
  onPickStage: (did: Did) => void;
  /** Opens the menu for a member. Never called for the user's own picture. */
  onLongPressThumb: (did: Did) => void;
  onToggleSpeaker: () => void;
  onToggleCamera: () => void;
  onToggleMic: () => void;
  onLeave: () => void;
  onBack: () => void;
  onMore: () => void;
}

/** Shows one member on the whole screen, and all members in a strip below. */
export function ConferenceStage(props: Props) {
  const { stageDid, micOn, cameraOn, cameraFacing, bottomInset } = props;
  const t = useT();
  // The user's own microphone and camera show what the user has chosen, before the meeting confirms
  // it.
  const members = props.members.map((member) =>
    member.isSelf ? { ...member, micOn, videoOn: cameraOn } : member,
  );
  const staged = members.find(({ did }) => did === stageDid);
  const isRemote = staged !== undefined && !staged.isSelf;
  const isReady = useRecoveredRemoteVideo(
    isRemote ? staged.did : NOBODY,
    isRemote && staged.reconnecting,
  );
  const hasVideo = Boolean(staged?.videoOn && isReady);
  const isMirrored = (isSelf: boolean) => isSelf && cameraFacing === 'front';
  const speaking = members.filter((member) => member.speaking).length;
  const isLow = useVideoBar() === 0;
  const bar = hasVideo ? ConfColors.card : ConfColors.bg;

  return (
    <View style={styles.stage}>
      {staged && <StagedPerson member={staged} top={isLow ? LOW_TOP_H : PERSON_TOP} />}
      {staged && hasVideo && (
        <CallVideoView
          identity={staged.isSelf ? undefined : staged.did}
          mirror={isMirrored(staged.isSelf)}
          style={StyleSheet.absoluteFill}
        />
      )}

      <View style={[styles.top, isLow ? styles.lowTop : { backgroundColor: bar }]}>
        <Pressable role="button" aria-label={t('返回列表')} hitSlop={S.sm} onPress={props.onBack}>
          <IconConfBack24 color={ConfColors.text} />
        </Pressable>
        <Pressable role="button" aria-label={t('更多')} hitSlop={S.sm} onPress={props.onMore}>
          <IconConfMore16 size={24} color={ConfColors.text} />
        </Pressable>
      </View>

      <View style={styles.bottom}>
        {speaking > 0 && (
          <View style={styles.speaking}>
            <IconCallMicOn30 size={14} color={ConfColors.on} />
            <AppText raw style={styles.speakingText}>
              {t('{n} 个人正在发言', { n: speaking })}
            </AppText>
          </View>
        )}
        <ScrollView
          horizontal
          showsHorizontalScrollIndicator={false}
          contentContainerStyle={styles.thumbs}
          style={styles.strip}
        >
          {members.map((member) => (
            <StageThumb
              key={member.did}
              member={member}
              selected={member.did === stageDid}
              mirror={isMirrored(member.isSelf)}
              onPress={() => props.onPickStage(member.did)}
              onLongPress={member.isSelf ? undefined : () => props.onLongPressThumb(member.did)}
            />
          ))}
        </ScrollView>
        <View
          style={[
            styles.controls,
            { height: CONTROLS_H + bottomInset },
            !isLow && { backgroundColor: ConfColors.card },
            useShrunkRow(),
          ]}
        >
          <StageControls {...props} />
        </View>
      </View>
    </View>
  );
}

function StagedPerson({ member, top }: { member: ConferenceMember; top: number }) {
  const status = statusOf(member);
  return (
    <View style={[styles.person, { top }]}>
      <ConferenceAvatar
        did={member.profileDid}
        size={CallMetrics.avatarPhoto}
        ring={CallMetrics.avatar}
      />
      <AppText raw numberOfLines={1} style={styles.name}>
        {member.name}
      </AppText>
      {status && <AppText style={styles.status}>{status}</AppText>}
    </View>
  );
}

function statusOf(member: ConferenceMember): string | null {
  if (member.reconnecting) return '正在重连…';
  if (member.mutedByHost) return '静音中';
  if (member.speaking) return '正在发言';
  return member.locallyMuted ? '本地静音' : null;
}

function StageControls(props: Props) {
  const { speakerOn, speakerDisabled = false, cameraOn, micOn, micMutedByHost } = props;
  const t = useT();
  const Camera = cameraOn ? IconCallVideoOn30 : IconCallVideoOff30;
  const Mic = micOn ? IconCallMicOn30 : IconCallMicOff30;
  return (
    <>
      <CallControlButton
        aria-label={t(speakerOn ? '免提已开' : '听筒')}
        tone={speakerOn ? 'on' : 'normal'}
        normalBg={ConfColors.ctlOff}
        disabled={speakerDisabled}
        onPress={props.onToggleSpeaker}
        style={!choosesAudioOutput && styles.muted}
      >
        <IconCallSpeakerOn30 size={CallMetrics.ctlIcon} />
      </CallControlButton>
      <CallControlButton
        aria-label={t('摄像头')}
        aria-checked={cameraOn}
        tone={cameraOn ? 'on' : 'normal'}
        normalBg={ConfColors.ctlOff}
        onPress={props.onToggleCamera}
      >
        <Camera size={CallMetrics.ctlIcon} />
      </CallControlButton>
      <CallControlButton
        aria-label={t(micMutedByHost ? '你已被禁言' : '麦克风')}
        aria-checked={micOn}
        tone={micOn ? 'on' : 'normal'}
        normalBg={ConfColors.ctlOff}
        onPress={props.onToggleMic}
        style={micMutedByHost && styles.muted}
      >
        <Mic size={CallMetrics.ctlIcon} />
      </CallControlButton>
      <CallControlButton aria-label={t('挂断')} tone="hangup" onPress={props.onLeave}>
        <IconCallHangup30 size={CallMetrics.ctlIcon} />
      </CallControlButton>
    </>
  );
}

const TOP_H = 108;
const PERSON_TOP = 177;
/**
 * The height of the top row if the window is too low for bars above and below the video. The row
 * then lies on top of the video.
 */
const LOW_TOP_H = 48;
const CONTROLS_H = 170;
/** By how much the strip of members overlaps the area of the controls. */
const OVERLAP = Thumb.size - 10;

const styles = StyleSheet.create({
  stage: { flex: 1, overflow: 'hidden' },
  top: {
    alignItems: 'flex-end',
    flexDirection: 'row',
    height: TOP_H,
    justifyContent: 'space-between',
    paddingBottom: S.md,
    paddingHorizontal: ConfMetrics.padH,
  },
  lowTop: { height: LOW_TOP_H },
  person: {
    alignItems: 'center',
    left: 0,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
  },
  name: {
    color: ConfColors.text,
    fontFamily: FontFamily.bold,
    fontSize: 28,
    lineHeight: 33.6,
    marginTop: S.lg,
    maxWidth: 280,
  },
  status: { ...T.body, color: ConfColors.subText, marginTop: S.xs },
  bottom: { bottom: 0, left: 0, position: 'absolute', right: 0 },
  speaking: {
    alignItems: 'center',
    alignSelf: 'flex-start',
    backgroundColor: CallColors.pill,
    borderRadius: R.pill,
    flexDirection: 'row',
    gap: S.xs,
    height: CallMetrics.pill.height,
    marginBottom: S.sm,
    marginLeft: ConfMetrics.padH,
    paddingHorizontal: S.md,
  },
  speakingText: { ...T.caption, color: ConfColors.text },
  strip: { flexGrow: 0, marginBottom: -OVERLAP, zIndex: 1 },
  thumbs: { gap: 10, paddingHorizontal: ConfMetrics.padH },
  controls: {
    flexDirection: 'row',
    justifyContent: 'space-between',
    paddingHorizontal: CallMetrics.ctlRowPadH,
    paddingTop: 90,
  },
  muted: { opacity: 0.4 },
});
