import { StyleSheet, View } from 'react-native';
import { StateIllustration } from '@/components/ui/state-illustration';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, R, S, Skeleton } from '@/theme/tokens';

/** Shown instead of an empty list until the conversations have been loaded and synced. */
export function ChatListSkeleton() {
  return (
    <View aria-hidden>
      {Skeleton.opacities.map((opacity) => (
        <View key={opacity} style={[styles.row, { opacity }]}>
          <View style={styles.avatar} />
          <View style={styles.texts}>
            <View style={[styles.bar, { width: '42%' }]} />
            <View style={[styles.bar, { width: '72%' }]} />
          </View>
        </View>
      ))}
    </View>
  );
}

export function ChatListEmpty() {
  return (
    <View style={styles.empty}>
      <View style={{ flex: 115 }} />
      <StateIllustration
        source={STATE_ILLUSTRATION.chatEmpty}
        artOpacity={0.82}
        gap={16}
        title="还没有聊天"
        sub="点右上角 + 添加聊天"
      />
      <View style={{ flex: 217 }} />
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    ...Skeleton.conversationRow,
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
  },
  avatar: { backgroundColor: C.borderStrong, borderRadius: R.pill, height: 48, width: 48 },
  texts: { flex: 1, gap: S.md },
  bar: { backgroundColor: C.borderStrong, borderRadius: R.xs, height: 12 },
  empty: { flex: 1 },
});
