import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Avatar } from '@/components/avatar/avatar';
import { PrimaryButton } from '@/components/ui/primary-button';
import { SheetGrabber } from '@/components/ui/sheet-grabber';
import { TextButton } from '@/components/ui/text-button';
import { TwoLines } from '@/components/ui/two-lines';
import { usePersonAvatar } from '@/hooks/use-person';
import { contactLines } from '@/lib/contacts/contact-lines';
import type { Did } from '@/lib/did';
import { usePeerCard } from '@/services/contacts/peer-profiles';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

interface Props {
  did: Did;
  onRescan: () => void;
}

/** Lies over the camera's picture: shows who was scanned, and offers to add them. */
export function ScannedContactSheet({ did, onRescan }: Props) {
  const { bottom } = useSafeAreaInsets();
  const avatar = usePersonAvatar(did);
  const { title, sub } = contactLines({ did, ...usePeerCard(did) });

  return (
    <View role="dialog" aria-label={title} style={[styles.sheet, { paddingBottom: bottom + S.lg }]}>
      <SheetGrabber />
      <View style={styles.person}>
        <Avatar {...avatar} size={48} />
        <TwoLines
          title={title}
          sub={sub}
          titleStyle={styles.title}
          subStyle={styles.sub}
          style={styles.texts}
        />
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
  person: { alignItems: 'center', flexDirection: 'row', gap: S.md, marginVertical: 20 },
  texts: { gap: S.xs },
  title: { ...T.itemTitle, color: C.ink },
  sub: { ...T.tinyMono, color: C.textSecondary, fontFamily: FontFamily.monoRegular },
  rescan: { alignItems: 'center', paddingTop: S.lg },
});
