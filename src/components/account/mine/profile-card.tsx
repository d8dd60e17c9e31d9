import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { AccountIcon } from '@/components/account/account-icon';
import { PAY_NETS } from '@/components/account/pay-nets';
import { IconChevronRight16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { SettingsCard } from '@/components/ui/settings-card';
import { didHex } from '@/lib/did';
import { visibleOwner } from '@/lib/visible-owner';
import type { MyProfile } from '@/services/account/my-profile';
import type { AuthState } from '@/state/identity-context';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

interface Props {
  auth: AuthState;
  profile: Pick<MyProfile, 'nickname' | 'username'>;
  onEdit: (field: 'nickname' | 'username') => void;
  onCopyDid: () => void;
}

/**
 * Shows the names and the DID of the signed-in identity, and the account or wallet that owns it.
 */
export function ProfileCard({ auth, profile: { nickname, username }, onEdit, onCopyDid }: Props) {
  return (
    <SettingsCard>
      <NameRow label="昵称" name={nickname} onPress={() => onEdit('nickname')} />
      <NameRow
        label="用户名"
        name={username && `@${username}`}
        onPress={() => onEdit('username')}
      />
      <Pressable onLongPress={onCopyDid} style={styles.row}>
        <AppText raw style={[styles.mono, styles.did]}>
          {didHex(auth.did)}
        </AppText>
        <AppText style={styles.label}>你的 DID</AppText>
      </Pressable>
      <OwnerRow {...auth} />
    </SettingsCard>
  );
}

interface NameRowProps {
  label: string;
  name: string | undefined;
  onPress: () => void;
}

const NameRow = ({ label, name, onPress }: NameRowProps) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.row, styles.ruled, pressed && styles.pressed]}
  >
    <AppText raw={!!name} numberOfLines={1} style={[styles.value, !name && styles.unset]}>
      {name || '未设置'}
    </AppText>
    <AppText style={styles.label}>{label}</AppText>
    <View style={styles.chevron}>
      <IconChevronRight16 color={C.chevron} />
    </View>
  </Pressable>
);

/** The account or wallet that owns the identity. Without it the identity can't be recovered. */
function OwnerRow({ method, owner, creationChain }: AuthState) {
  const type = ownerType(method, creationChain);
  if (!type) return null;
  const address = visibleOwner(method, owner);
  return (
    <View style={[styles.row, styles.ruledAbove]}>
      <View style={styles.type}>
        {type.mark}
        <AppText style={styles.value}>{type.name}</AppText>
      </View>
      {address ? (
        <AppText raw selectable style={styles.mono}>
          {address}
        </AppText>
      ) : null}
      <AppText raw style={styles.label}>
        owner
      </AppText>
    </View>
  );
}

const CHAIN_NAMES = { ETH: 'Ethereum', BSC: 'BNB Chain', Polygon: 'Polygon' };

function ownerType(
  method: AuthState['method'],
  chain: AuthState['creationChain'],
): { name: string; mark?: ReactNode } | null {
  if (method === 'google')
    return { name: 'Google', mark: <AccountIcon method={method} size={20} /> };
  if (method === 'apple') return { name: 'Apple', mark: <AccountIcon method={method} size={20} /> };
  if (method !== 'wallet') return null;
  if (!chain) return { name: '钱包' };

  const { icon: Icon, color } = PAY_NETS[chain];
  const mark = (
    <View style={[styles.disc, { backgroundColor: color }]}>
      <Icon size={14} />
    </View>
  );
  return { name: CHAIN_NAMES[chain], mark };
}

const styles = StyleSheet.create({
  row: { gap: S.xxs, paddingHorizontal: S.lg, paddingVertical: S.md },
  ruled: { borderBottomColor: C.divider, borderBottomWidth: StyleSheet.hairlineWidth },
  ruledAbove: { borderTopColor: C.divider, borderTopWidth: StyleSheet.hairlineWidth },
  pressed: { opacity: 0.6 },
  value: { ...T.bodyMedium, color: C.ink, paddingRight: S.xl },
  unset: { color: C.textSecondary },
  label: { ...T.tiny, color: C.textSecondary },
  chevron: { bottom: 0, justifyContent: 'center', position: 'absolute', right: S.lg, top: 0 },
  mono: { ...T.tinyMono, color: C.textSlate, fontFamily: FontFamily.monoRegular },
  did: { color: C.ink, maxWidth: 190 },
  type: { alignItems: 'center', flexDirection: 'row', gap: 6 },
  disc: {
    alignItems: 'center',
    borderRadius: R.pill,
    height: 20,
    justifyContent: 'center',
    width: 20,
  },
});
