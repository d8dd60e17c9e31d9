import { StyleSheet, View } from 'react-native';
import { IconCloseThin20, IconMenuEdit20 } from '@/components/icons';
import { DigestText } from '@/components/message/digest-text';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { shownDigest } from '@/services/chat/view/message-preview';
import { C, S } from '@/theme/tokens';

interface Props {
  /** The message's text in one line. */
  digest: string;
  /** Whether the text is the name of a file. */
  isFile?: boolean;
  onClose: () => void;
  /** Who wrote the message that is being answered. */
  senderLabel?: string;
  /** The heading. By default it is "回复 …" with the author's name. */
  title?: string;
  icon?: 'pencil';
}

/** Shown above the text field: the message that is being answered or edited. */
export function ReplyPreviewBar({
  digest,
  isFile = false,
  onClose,
  senderLabel = '',
  title,
  icon,
}: Props) {
  const t = useT();
  return (
    <View style={styles.bar}>
      <View style={styles.accent} />
      <View style={styles.body}>
        <View style={styles.titleRow}>
          {icon === 'pencil' && <IconMenuEdit20 size={13} color={C.inkAccent} />}
          <AppText raw numberOfLines={1} style={styles.title}>
            {title ? t(title) : t('回复 {name}', { name: senderLabel })}
          </AppText>
        </View>
        <DigestText isFile={isFile} style={styles.digest}>
          {shownDigest(digest, t)}
        </DigestText>
      </View>
      <Pressable
        aria-label={t('关闭')}
        hitSlop={8}
        onPress={onClose}
        role="button"
        style={styles.close}
      >
        <IconCloseThin20 size={18} color={C.textSecondary} />
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  bar: { alignItems: 'center', flexDirection: 'row', gap: S.sm, paddingTop: S.sm },
  accent: { backgroundColor: C.inkAccent, borderRadius: 2, height: 34, width: 3 },
  body: { flex: 1, gap: S.xxs, minWidth: 0 },
  titleRow: { alignItems: 'center', flexDirection: 'row', gap: S.xs },
  title: { color: C.inkAccent, flexShrink: 1, fontSize: 12, fontWeight: '500', lineHeight: 14.4 },
  digest: { color: C.textSecondary, fontSize: 13, lineHeight: 15.6 },
  close: { alignItems: 'center', height: 18, justifyContent: 'center', width: 18 },
});
