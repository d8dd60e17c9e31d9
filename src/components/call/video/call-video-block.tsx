import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { CallPip } from '@/components/call/call-pip';
import { useVideoBar } from '@/components/call/hooks/use-video-bar';
import { usePersonAvatar } from '@/hooks/use-person';
import type { Did } from '@/lib/did';
import { useCallState, useDeviceState } from '@/services/call/device-store/call-store';
import { CallVideoView } from './call-video-view';

interface Props {
  /** Whose video fills the screen. Null if there is none. */
  main: 'self' | 'peer' | null;
  isPeerSeen: boolean;
  onSwap: () => void;
  controlsHeight: number;
}

/** The large and the small video of a call. */
export function CallVideoBlock({ main, isPeerSeen, onSwap, controlsHeight }: Props) {
  const { peerDid } = useCallState();
  const { cameraOn, facing, permissionDenied } = useDeviceState();
  const own = { mirror: facing === 'front', enabled: cameraOn };
  const small = { layer: 'overlay', clipToContainer: true, style: styles.fill } as const;
  const bar = useVideoBar();
  const mainStyle = [styles.main, { bottom: bar, top: bar }];
  const hasSmall = main === 'self' || cameraOn || permissionDenied === 'camera';
  return (
    <>
      {main === 'self' && <CallVideoView layer="main" {...own} style={mainStyle} />}
      {main === 'peer' && <CallVideoView layer="main" identity={peerDid} style={mainStyle} />}
      {hasSmall && (
        <CallPip onPress={onSwap} controlsHeight={controlsHeight}>
          {main === 'self' ? (
            isPeerSeen ? (
              <CallVideoView identity={peerDid} {...small} />
            ) : (
              <PeerAvatar did={peerDid} />
            )
          ) : cameraOn ? (
            <CallVideoView {...own} {...small} />
          ) : (
            <View style={[styles.fill, styles.dark]} />
          )}
        </CallPip>
      )}
    </>
  );
}

const PeerAvatar = ({ did }: { did: Did }) => (
  <View style={[styles.fill, styles.centred]}>
    <Avatar {...usePersonAvatar(did)} size={40} />
  </View>
);

const styles = StyleSheet.create({
  main: { left: 0, position: 'absolute', right: 0 },
  fill: { flex: 1 },
  centred: { alignItems: 'center', justifyContent: 'center' },
  dark: { backgroundColor: '#000000' },
});
