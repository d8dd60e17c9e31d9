import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { usePersonAvatar } from '@/hooks/use-person';
import type { Did } from '@/lib/did';
import { CallColors } from '@/theme/call-design';

interface Props {
  did: Did;
  size: number;
  /** Of the circle behind it. */
  ring?: number;
}

/** In place of somebody's video. Everybody's picture was asked for when the meeting opened. */
export function ConferenceAvatar({ did, size, ring = size }: Props) {
  const avatar = usePersonAvatar(did, { fetchPeer: false });
  return (
    <View style={[styles.ring, { borderRadius: ring / 2, height: ring, width: ring }]}>
      <Avatar {...avatar} size={size} />
    </View>
  );
}

const styles = StyleSheet.create({
  ring: { alignItems: 'center', backgroundColor: CallColors.avatarRing, justifyContent: 'center' },
});
