import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { SettingsCard } from '@/components/ui/settings-card';
import { useT } from '@/i18n/i18n';
import type { ContactProfile } from '@/lib/contacts/contact-profile';
import { type Did, didHex } from '@/lib/did';
import { C, S, T } from '@/theme/tokens';

interface InfoProps {
  did: Did;
  profile: ContactProfile;
  /** `label` is the translated name of what was copied. */
  onCopy: (text: string, label: string) => void;
}

/** The person's names and DID, and the remark that the user has given a contact. */
export function ContactInfoCard({ did, profile, onCopy }: InfoProps) {
  const t = useT();
  const { nickname, handle, remark, relation } = profile;
  return (
    <SettingsCard>
      <Fact label="昵称" value={nickname} onCopy={(text) => onCopy(text, t('昵称'))} />
      <Fact label="用户名" value={handle} onCopy={(text) => onCopy(text, t('用户名'))} />
      <Fact
        label="DID"
        value={didHex(did)}
        onCopy={(text) => onCopy(text, 'DID')}
        isLast={relation !== 'contact'}
      />
      {relation === 'contact' && (
        <Fact
          label="备注名"
          value={remark}
          right={<AppText style={styles.note}>仅自己可见</AppText>}
          isLast
        />
      )}
    </SettingsCard>
  );
}

interface FactProps {
  label: string;
  value?: string;
  onCopy?: (text: string) => void;
  right?: ReactNode;
  isLast?: boolean;
}

function Fact({ label, value, onCopy, right, isLast = false }: FactProps) {
  const content = (
    <>
      <View style={styles.texts}>
        {value ? (
          <AppText raw selectable={label === 'DID'} numberOfLines={1} style={styles.value}>
            {value}
          </AppText>
        ) : (
          <AppText style={[styles.value, styles.unknown]}>未设置</AppText>
        )}
        <AppText style={styles.label}>{label}</AppText>
      </View>
      {right}
    </>
  );
  const style = [styles.fact, !isLast && styles.ruled];
  if (!value || !onCopy) return <View style={style}>{content}</View>;
  return (
    <Pressable
      role="button"
      onPress={() => onCopy(value)}
      style={({ pressed }) => [style, pressed && styles.pressed]}
    >
      {content}
    </Pressable>
  );
}

interface RelationProps {
  relation: ContactProfile['relation'];
  onAdd: () => void;
  onBlock: () => void;
  onUnblock: () => void;
}

/**
 * Buttons to add, block or unblock a person. Empty for a contact, whom the user can block in the
 * profile's menu.
 */
export function ContactRelationCard({ relation, onAdd, onBlock, onUnblock }: RelationProps) {
  if (relation === 'contact') return null;
  return (
    <SettingsCard>
      {relation === 'blocked' ? (
        <Way label="解除屏蔽" onPress={onUnblock} isLast />
      ) : (
        <>
          <Way label="添加为联系人" onPress={onAdd} />
          <Way label="屏蔽此用户" color={C.danger} onPress={onBlock} isLast />
        </>
      )}
    </SettingsCard>
  );
}

interface WayProps {
  label: string;
  color?: string;
  onPress: () => void;
  isLast?: boolean;
}

function Way({ label, color = C.inkAccent, onPress, isLast = false }: WayProps) {
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.way, !isLast && styles.ruled, pressed && styles.pressed]}
    >
      <AppText style={[styles.wayLabel, { color }]}>{label}</AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  pressed: { backgroundColor: C.surfaceLilacSoft },
  fact: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    paddingHorizontal: S.lg,
    paddingVertical: S.md,
  },
  ruled: { borderBottomColor: C.divider, borderBottomWidth: 1 },
  texts: { flex: 1, gap: S.xs, minWidth: 0 },
  value: { ...T.bodyMedium, color: C.ink },
  unknown: { ...T.body, color: C.textTertiary },
  label: { ...T.tiny, color: C.textSecondary },
  note: { ...T.tiny, color: C.textTertiary },
  way: { height: 54, justifyContent: 'center', paddingHorizontal: S.lg },
  wayLabel: T.body,
});
