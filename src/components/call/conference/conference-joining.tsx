import { StyleSheet, View } from 'react-native';
import { SafeAreaView } from 'react-native-safe-area-context';
import { StateIllustration } from '@/components/ui/state-illustration';
import { ConfColors } from '@/theme/call-design';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { FontFamily, S } from '@/theme/tokens';

/**
 * Shown after the user has accepted an invitation, until the app has tried to connect sound and
 * video.
 */
export const ConferenceJoining = () => (
  <SafeAreaView edges={['top']} style={styles.page}>
    <View style={styles.above} />
    <StateIllustration
      source={STATE_ILLUSTRATION.conferenceJoining}
      size={160}
      title="正在加入会议"
      gap={S.lg}
      titleStyle={styles.title}
    />
    <View style={styles.below} />
  </SafeAreaView>
);

const styles = StyleSheet.create({
  page: { backgroundColor: ConfColors.bg, flex: 1 },
  above: { flex: 198 },
  below: { flex: 416 },
  title: { color: ConfColors.text, fontFamily: FontFamily.bold, fontSize: 18 },
});
