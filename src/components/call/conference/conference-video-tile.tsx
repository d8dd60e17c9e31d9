import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useRecoveredRemoteVideo } from '@/components/call/hooks/use-recovered-remote-video';
import { CallVideoView } from '@/components/call/video/call-video-view';
import { AppText } from '@/components/ui/app-text';
import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { C, S, T } from '@/theme/tokens';
import { ConferenceAvatar } from './conference-avatar';
import { NameBar } from './name-bar';

interface Props {
  did: Did;
  /** Whose picture is shown while there is no video. */
  profileDid: Did | undefined;
  name: string;
  isSelf: boolean;
  micOn: boolean;
  speaking: boolean;
  /** Whether the host has muted this member. */
  muted: boolean;
  mirror: boolean;
  reconnecting?: boolean;
  style?: StyleProp<ViewStyle>;
  onPress?: () => void;
}

/** A tile that shows the video and name of one person in a call. */
export function ConferenceVideoTile(props: Props) {
  const { did, profileDid, name, isSelf, micOn, speaking, muted, mirror, style, onPress } = props;
  const { reconnecting = false } = props;
  const isReady = useRecoveredRemoteVideo(isSelf ? NOBODY : did, !isSelf && reconnecting);
  const active = speaking ? ConfColors.on : ConfColors.text;
  return (
    <Pressable
      role="button"
      aria-label={name}
      disabled={!onPress}
      onPress={onPress}
      style={[styles.tile, style]}
    >
      <View style={styles.waiting}>
        <ConferenceAvatar did={profileDid} size={96} />
        {!isReady && <AppText style={styles.waitingText}>正在重连…</AppText>}
      </View>
      {isReady && (
        <CallVideoView
          identity={isSelf ? undefined : did}
          mirror={mirror}
          style={StyleSheet.absoluteFill}
        />
      )}
      <NameBar
        name={name}
        micOn={micOn}
        color={muted ? ConfColors.leave : active}
        style={styles.name}
      />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  tile: {
    backgroundColor: ConfColors.card,
    borderRadius: ConfMetrics.cardRadius,
    height: ConfMetrics.videoCard.height,
    overflow: 'hidden',
  },
  waiting: {
    alignItems: 'center',
    flex: 1,
    gap: S.sm,
    justifyContent: 'center',
    paddingBottom: ConfMetrics.videoNameBarH,
  },
  waitingText: { ...T.caption, color: C.textSecondary },
  name: { gap: S.sm, height: ConfMetrics.videoNameBarH, paddingHorizontal: S.md },
});
