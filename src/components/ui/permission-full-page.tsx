import { Image, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, S, T } from '@/theme/tokens';
import { AppText } from './app-text';
import { PERMISSION_COPY, type PermissionScene } from './permission-copy';
import { PrimaryButton } from './primary-button';

interface Props {
  scene: PermissionScene;
  onOpenSettings: () => void;
}

/**
 * Replaces a page that needs a permission, such as the camera's, while the user hasn't granted it.
 */
export function PermissionFullPage({ scene, onOpenSettings }: Props) {
  const { bottom } = useSafeAreaInsets();
  const { title, sub } = PERMISSION_COPY[scene];
  return (
    <View style={[styles.page, { paddingBottom: bottom + S.xl }]}>
      <View style={styles.message}>
        <Image
          resizeMode="contain"
          source={STATE_ILLUSTRATION.permission[scene]}
          style={styles.picture}
        />
        <AppText role="heading" style={styles.title}>
          {title}
        </AppText>
        <AppText style={styles.sub}>{sub}</AppText>
      </View>
      <PrimaryButton label="前往设置" onPress={onOpenSettings} />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { backgroundColor: C.bgPage, flex: 1, paddingHorizontal: S.xl },
  message: { alignItems: 'center', flex: 1, gap: S.sm, justifyContent: 'center' },
  picture: { height: 160, width: 160 },
  title: { ...T.titleSm, color: C.ink, textAlign: 'center' },
  sub: { ...T.body, color: C.textSecondary, textAlign: 'center' },
});
