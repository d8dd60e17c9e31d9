import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ContactCardHead } from '@/components/message/contact-card';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { PageLayer } from '@/components/ui/page-layer';
import { SheetGrabber } from '@/components/ui/sheet-grabber';
import { useBackPress } from '@/hooks/use-back-press';
import type { Did } from '@/lib/did';
import { Pressable } from '@/platform/views/pressable';
import { C, R, S } from '@/theme/tokens';

interface Props {
  /** The contact whose card is about to be sent. The sheet is open while this isn't null. */
  did: Did | null;
  name?: string;
  onConfirm: () => void;
  onCancel: () => void;
}

/** Asks for confirmation before a contact's card is sent. */
export function SendCardSheet({ did, name, onConfirm, onCancel }: Props) {
  const { bottom } = useSafeAreaInsets();
  useBackPress(!!did, onCancel);
  if (!did) return null;
  return (
    <PageLayer opening="名片" onClose={onCancel} style={styles.layer}>
      <Backdrop onPress={onCancel} style={[StyleSheet.absoluteFill, styles.scrim]} />
      <View style={[styles.sheet, { paddingBottom: Math.max(32, bottom + 12) }]}>
        <SheetGrabber />
        <View style={styles.preview}>
          <ContactCardHead payload={name ? { did, name } : { did }} />
        </View>
        <Pressable
          onPress={onConfirm}
          role="button"
          style={({ pressed }) => [styles.send, pressed && styles.pressed]}
        >
          <AppText style={styles.sendLabel}>发送</AppText>
        </Pressable>
        <Pressable hitSlop={8} onPress={onCancel} role="button">
          <AppText style={styles.cancel}>取消</AppText>
        </Pressable>
      </View>
    </PageLayer>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, elevation: 140, justifyContent: 'flex-end', zIndex: 140 },
  scrim: { backgroundColor: 'rgba(0,0,0,0.40)' },
  sheet: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    gap: S.lg,
    paddingHorizontal: S.xl,
    paddingTop: S.sm,
  },
  preview: {
    borderColor: C.divider,
    borderRadius: R.lg,
    borderWidth: 1,
    padding: S.md,
    width: 248,
  },
  send: {
    alignItems: 'center',
    alignSelf: 'stretch',
    backgroundColor: C.inkAccent,
    borderRadius: R.md,
    height: 43,
    justifyContent: 'center',
  },
  pressed: { opacity: 0.85 },
  sendLabel: { color: C.white, fontSize: 16, fontWeight: '500', lineHeight: 19.2 },
  cancel: { color: C.textSecondary, fontSize: 15, lineHeight: 18 },
});
