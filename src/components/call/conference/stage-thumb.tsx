import { Pressable, StyleSheet, View } from 'react-native';
import { useRecoveredRemoteVideo } from '@/components/call/hooks/use-recovered-remote-video';
import { CallVideoView } from '@/components/call/video/call-video-view';
import { NOBODY } from '@/lib/received-values';
import { MenuArea } from '@/platform/views/menu-area';
import { StageThumb as Size, stageThumbLook } from '@/services/chat/view/meeting-view';
import type { ConferenceMember } from '@/services/conference/conference-store';
import { ConfColors } from '@/theme/call-design';
import { T } from '@/theme/tokens';
import { ConferenceAvatar } from './conference-avatar';
import { NameBar } from './name-bar';

interface Props {
  /** The member, with microphone and camera in the state to show. */
  member: ConferenceMember;
  selected: boolean;
  mirror: boolean;
  onPress: () => void;
  onLongPress?: () => void;
}

/** A member in the strip below the large picture. */
export function StageThumb({ member, selected, mirror, onPress, onLongPress }: Props) {
  const { did, name, isSelf, micOn, speaking, mutedByHost: muted, reconnecting } = member;
  const isReady = useRecoveredRemoteVideo(isSelf ? NOBODY : did, reconnecting);
  const videoOn = member.videoOn && isReady;
  const { border, nameColor } = stageThumbLook({ muted, selected, speaking, videoOn });
  return (
    <MenuArea onMenu={onLongPress} isPressable>
      <Pressable
        role="button"
        aria-label={name}
        onPress={onPress}
        onLongPress={onLongPress}
        style={styles.thumb}
      >
        <View style={styles.avatar}>
          <ConferenceAvatar did={member.profileDid} size={Size.avatarInner} ring={Size.avatar} />
        </View>
        {videoOn && (
          <CallVideoView
            identity={isSelf ? undefined : did}
            layer="overlay"
            mirror={mirror}
            style={StyleSheet.absoluteFill}
          />
        )}
        <NameBar
          name={name}
          micOn={micOn}
          color={nameColor}
          style={styles.name}
          textStyle={styles.nameText}
        />
        {border && <View style={[styles.ring, { borderColor: border }]} />}
      </Pressable>
    </MenuArea>
  );
}

const styles = StyleSheet.create({
  thumb: {
    backgroundColor: ConfColors.card,
    borderRadius: Size.radius,
    height: Size.size,
    overflow: 'hidden',
    width: Size.size,
  },
  avatar: { position: 'absolute', ...Size.avatarAt },
  name: { gap: Size.barGap, height: Size.barH, paddingHorizontal: Size.barPadH },
  /** A shortened id such as "cf9…adc" needs a part of the empty space on both sides. */
  nameText: { ...T.label, marginHorizontal: -4 },
  ring: {
    ...StyleSheet.absoluteFill,
    borderRadius: Size.radius,
    borderWidth: Size.border,
    pointerEvents: 'none',
  },
});
