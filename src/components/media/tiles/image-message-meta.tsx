import { StyleSheet, View } from 'react-native';
import { MessageReceipt } from '@/components/message/message-receipt';
import { AppText } from '@/components/ui/app-text';
import type { MessageStatus } from '@/services/chat/chat-records';
import { META_GAP } from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';

interface Props {
  time: string;
  /** Whether the message was sent, delivered or read. Only given for the user's own messages. */
  status?: MessageStatus;
}

/** The time of a message, over the corner of its picture. */
export const ImageMessageMeta = ({ time, status }: Props) => (
  <View style={styles.pill}>
    <AppText raw style={styles.time}>
      {time}
    </AppText>
    <MessageReceipt status={status} onScrim />
  </View>
);

const styles = StyleSheet.create({
  pill: {
    alignItems: 'center',
    backgroundColor: 'rgba(0,0,0,0.42)',
    borderRadius: 8,
    bottom: 7,
    flexDirection: 'row',
    gap: META_GAP,
    paddingHorizontal: 6,
    paddingVertical: 2,
    pointerEvents: 'none',
    position: 'absolute',
    right: 12,
  },
  time: { color: C.white, fontSize: 10, lineHeight: 12 },
});
