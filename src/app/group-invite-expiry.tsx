import { StyleSheet, View } from 'react-native';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { useGroup } from '@/components/groups/hooks/use-group';
import { useInviteExpiry } from '@/components/groups/hooks/use-invite-expiry';
import { ExpirySlider } from '@/components/groups/invite/expiry-slider';
import { Screen, ScreenMessage } from '@/components/ui/screen';
import { SettingsCard, SettingsRow } from '@/components/ui/settings-card';
import { CentredSpinner } from '@/components/ui/spinner';
import { TextButton } from '@/components/ui/text-button';
import { Toast } from '@/components/ui/toast';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useRouteParams } from '@/hooks/use-route-params';
import { useToast } from '@/hooks/use-toast';
import { type Translator, useT } from '@/i18n/i18n';
import { twoDigits } from '@/lib/talk-time';
import type { InviteExpiryTarget } from '@/services/groups/invites/create-invite-expiry-saver';
import { useAuth } from '@/state/chats';
import { S } from '@/theme/tokens';

const TITLE = '链接有效期';

/** Lets the owner of a group choose how long the current invitation is valid. */
function GroupInviteExpiryScreen() {
  const { did } = useAuth();
  const { ver } = useRouteParams<'ver'>();
  const { groupId, isPrivate, isOwner } = useGroup(useRouteConversation());
  const version = Number(ver);
  if (!isOwner || !Number.isInteger(version) || version <= 0) return <NotAvailable />;
  const target = { selfDid: did, groupId, ver: version, isPrivate };
  return <Expiry key={[did, groupId, ver].join()} target={target} />;
}

export default requireGroupMembership(GroupInviteExpiryScreen, 'id');

const NotAvailable = () => <ScreenMessage title={TITLE}>暂不可用</ScreenMessage>;

function Expiry({ target }: { target: InviteExpiryTarget }) {
  const t = useT();
  const [toast, showToast] = useToast();
  const invite = useInviteExpiry(target, showToast);
  const { isReplaced, expiry, hasFailed, retry, preview, choose } = invite;
  if (isReplaced) return <NotAvailable />;
  return (
    <View style={styles.page}>
      <Screen title={TITLE}>
        {expiry !== undefined && (
          <View style={styles.content}>
            <SettingsCard>
              <ExpirySlider days={expiry.days} onTry={preview} onPick={choose} />
              <SettingsRow label="到期时间" value={dueText(expiry.until, t)} last />
            </SettingsCard>
          </View>
        )}
        {expiry === undefined && !hasFailed && <CentredSpinner />}
        {hasFailed && (
          <View style={styles.retry}>
            <TextButton label="加载失败 · 重试" onPress={retry} />
          </View>
        )}
      </Screen>
      <Toast {...toast} />
    </View>
  );
}

function dueText(until: number, t: Translator): string {
  if (until === 0) return '永不过期';
  const due = new Date(until);
  return t('{m}月{d}日 {hh}:{mm}', {
    m: twoDigits(due.getMonth() + 1),
    d: twoDigits(due.getDate()),
    hh: twoDigits(due.getHours()),
    mm: twoDigits(due.getMinutes()),
  });
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { padding: S.lg },
  retry: { alignItems: 'center', padding: S.xl },
});
