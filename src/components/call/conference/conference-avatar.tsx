import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { usePersonAvatar } from '@/hooks/use-person';
import type { Did } from '@/lib/did';
import { CallColors } from '@/theme/call-design';

interface Props {
  /** Missing if only the meeting's server says who the member is. */
  did: Did | undefined;
  size: number;
  /** The diameter of the circle behind the picture. */
  ring?: number;
}

/**
 * A member's picture, shown while there is no video. It isn't fetched here, because the meeting's
 * screen fetches the profiles of all members together.
 */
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
