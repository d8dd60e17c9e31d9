import { ScrollView, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { StateIllustration } from '@/components/ui/state-illustration';
import type { MediaHubTab } from '@/services/chat/view/media-hub';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, S } from '@/theme/tokens';

const TITLES: Record<MediaHubTab, string> = {
  media: '暂无媒体',
  file: '暂无文件',
  link: '暂无链接',
};

const MOST_WIDTH = 260;

export function MediaHubEmptyState({ tab }: { tab: MediaHubTab }) {
  const { bottom } = useSafeAreaInsets();
  return (
    <ScrollView contentContainerStyle={[styles.page, { paddingBottom: Math.max(S.lg, bottom) }]}>
      <StateIllustration
        source={STATE_ILLUSTRATION.mediaHub[tab]}
        size={MOST_WIDTH}
        title={TITLES[tab]}
        titleStyle={styles.title}
      />
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  page: { alignItems: 'center', paddingTop: 76 },
  title: { color: C.textSecondary, fontSize: 15, lineHeight: 18 },
});
