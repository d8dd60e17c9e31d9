import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { TextButton } from '@/components/ui/text-button';
import { usePersonAvatar } from '@/hooks/use-person';
import { contactLines } from '@/lib/contact-lines';
import type { Did } from '@/lib/did';
import { usePeerCard } from '@/services/contacts/peer-profiles';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

interface Props {
  did: Did;
  onRescan: () => void;
}

/** Stands over the camera: who was scanned, and what to do about them. */
export function ScannedContactSheet({ did, onRescan }: Props) {
  const { bottom } = useSafeAreaInsets();
  const avatar = usePersonAvatar(did);
  const { title, sub } = contactLines({ did, ...usePeerCard(did) });

  return (
    <View role="dialog" style={[styles.sheet, { paddingBottom: bottom + S.lg }]}>
      <View style={styles.grabber} />
      <View style={styles.person}>
        <Avatar {...avatar} size={48} />
        <View style={styles.texts}>
          <AppText raw numberOfLines={1} style={styles.title}>
            {title}
          </AppText>
          {sub ? (
            <AppText raw numberOfLines={1} style={styles.sub}>
              {sub}
            </AppText>
          ) : null}
        </View>
      </View>
      <PrimaryButton
        label="添加联系人"
        onPress={() =>
          router.replace({ pathname: '/contact-confirm', params: { did, from: 'scan' } })
        }
      />
      <View style={styles.rescan}>
        <TextButton label="重新扫描" color={C.textSecondary} onPress={onRescan} />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  sheet: {
    backgroundColor: C.white,
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    bottom: 0,
    left: 0,
    paddingHorizontal: S.xl,
    paddingTop: S.sm,
    position: 'absolute',
    right: 0,
  },
  grabber: {
    alignSelf: 'center',
    backgroundColor: C.sheetGrabber,
    borderRadius: R.pill,
    height: 4,
    width: 36,
  },
  person: { alignItems: 'center', flexDirection: 'row', gap: S.md, marginVertical: 20 },
  texts: { flex: 1, gap: S.xs, minWidth: 0 },
  title: { ...T.itemTitle, color: C.ink },
  sub: { ...T.tinyMono, color: C.textSecondary, fontFamily: FontFamily.monoRegular },
  rescan: { alignItems: 'center', paddingTop: S.lg },
});
