import { Image, StyleSheet, View } from 'react-native';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Screen } from '@/components/ui/screen';
import { StateIllustration } from '@/components/ui/state-illustration';
import { TextButton } from '@/components/ui/text-button';
import { goHome } from '@/navigation/go-root';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { S } from '@/theme/tokens';

const ART = 229;

/**
 * Loads the pictures that the next two pages show, while the user still fills in the form. A
 * browser that goes offline meanwhile couldn't fetch them later.
 */
export const FetchedPictures = () => (
  <View style={styles.unseen}>
    <Image source={STATE_ILLUSTRATION.groupCreating} />
    <Image source={STATE_ILLUSTRATION.groupCreateFailed} />
  </View>
);

export const CreatingGroup = () => (
  <Screen>
    <View style={styles.middle}>
      <StateIllustration
        source={STATE_ILLUSTRATION.groupCreating}
        size={ART}
        resizeMode="cover"
        title="正在创建群聊..."
        animateTitleDots
      />
    </View>
  </Screen>
);

interface FailureProps {
  title: string;
  onRetry: () => void;
}

export const GroupCreationFailure = ({ title, onRetry }: FailureProps) => (
  <Screen title={title} edges={['top', 'bottom']}>
    <View style={styles.middle}>
      <StateIllustration
        source={STATE_ILLUSTRATION.groupCreateFailed}
        size={ART}
        title="群聊创建失败"
      />
    </View>
    <View style={styles.ways}>
      <PrimaryButton label="重试" onPress={onRetry} style={styles.retry} />
      <TextButton label="返回" onPress={() => goHome()} />
    </View>
  </Screen>
);

const styles = StyleSheet.create({
  unseen: { display: 'none' },
  middle: { flex: 1, justifyContent: 'center' },
  ways: { alignItems: 'center', gap: S.lg, padding: S.xl },
  retry: { alignSelf: 'stretch' },
});
