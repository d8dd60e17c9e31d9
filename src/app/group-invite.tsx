import { router } from 'expo-router';
import { useRef, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { type Group, useGroup } from '@/components/groups/hooks/use-group';
import { useGroupInvite } from '@/components/groups/hooks/use-group-invite';
import { useInviteRenewal } from '@/components/groups/hooks/use-invite-renewal';
import { InviteCode } from '@/components/groups/invite/invite-code';
import { IconShare18 } from '@/components/icons';
import { ConfirmDialog } from '@/components/ui/confirm-dialog';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Screen, ScreenMessage } from '@/components/ui/screen';
import { SettingsCard, SettingsRow } from '@/components/ui/settings-card';
import { ShareCode } from '@/components/ui/share-code';
import { TextButton } from '@/components/ui/text-button';
import { Toast } from '@/components/ui/toast';
import { useDeadlineClock } from '@/hooks/use-deadline-clock';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { canSeeInviteLink, groupCapabilities } from '@/lib/groups/group-info-rules';
import { twoDigits } from '@/lib/talk-time';
import type { QrCodeHandle } from '@/platform/views/qr-code';
import type { Conversation } from '@/services/chat/chat-records';
import { frameInviteCard } from '@/services/chat/codecs/cards';
import { groupInviteQrValue } from '@/services/groups/group-invite-qr';
import type { LoadedGroupInvite } from '@/services/groups/invites/create-group-invite-loader';
import { displayName, useAuth } from '@/state/chats';
import { setForwardBuffer } from '@/state/forward-buffer';
import { useGroupMembers } from '@/state/groups';
import { C, S } from '@/theme/tokens';

const TITLE = '邀请进群';

/** Shows the QR code that invites others to a group, and lets the user share it. */
function GroupInviteScreen() {
  const conversation = useRouteConversation();
  const group = useGroup(conversation);
  if (!conversation) return null;
  return canSeeInviteLink(groupCapabilities(conversation.kind), group.isOwner) ? (
    <Invite key={conversation.id} conversation={conversation} group={group} />
  ) : (
    <ScreenMessage title={TITLE}>暂不可用</ScreenMessage>
  );
}

export default requireGroupMembership(GroupInviteScreen, 'id');

function Invite({ conversation, group }: { conversation: Conversation; group: Group }) {
  const { groupId, isPrivate } = group;
  const { did } = useAuth();
  const name = displayName(conversation);
  const request = { groupId, selfDid: did, isPrivate, name };
  const { invite, hasFailed, reload } = useGroupInvite(request);
  const { ver = 0, link = '', expiry = 0 } = invite ?? {};
  const isOwner = invite?.isOwner ?? group.isOwner;
  const count = useGroupMembers(groupId).filter(({ status }) => status === 'active').length;
  const now = useDeadlineClock([expiry]);
  const isInvalid = !!invite && (invite.isInvalid || (expiry > 0 && expiry <= now));

  const code = useRef<QrCodeHandle>(null);
  const [isSharing, setSharing] = useState(false);
  const [toast, showToast] = useToast();
  const t = useT();
  const renewal = useInviteRenewal(request, { ver, reload, showToast });
  const isUsable = !!invite && !isInvalid && !renewal.isRenewing;
  const canShare = isUsable && link !== '';
  // The owner can change a known expiry, even if this device doesn't have the invite's link.
  const canLimit = isUsable && invite.expiry !== undefined;

  function forward(): void {
    const pathname = '/group-invite-forward';
    if (isPrivate) {
      setForwardBuffer([{ text: frameInviteCard({ gid: groupId, ver, name, count, link }) }]);
      router.push({ pathname, params: { gid: groupId, forward: '1' } });
      return;
    }
    const until = expiry > 0 ? `${expiry}` : '';
    const params = { gid: groupId, ver: `${ver}`, count: `${count}`, expiry: until };
    router.push({ pathname, params });
  }

  return (
    <View style={styles.page}>
      <Screen title={TITLE} edges={['top', 'bottom']}>
        <ScrollView contentContainerStyle={styles.content}>
          <InviteCode
            code={code}
            text={invite && (isPrivate ? link : groupInviteQrValue(link, count))}
            isInvalid={isInvalid}
            onRetry={hasFailed ? reload : undefined}
            groupName={name}
          />
          {isOwner && (
            <SettingsCard>
              <SettingsRow
                label="链接有效期"
                value={invite && expiryText(invite, isInvalid)}
                chevron={canLimit}
                onPress={
                  canLimit
                    ? () =>
                        router.push({
                          pathname: '/group-invite-expiry',
                          params: { id: conversation.id, ver: `${ver}` },
                        })
                    : undefined
                }
                last
              />
            </SettingsCard>
          )}
          <PrimaryButton
            label="分享邀请"
            icon={<IconShare18 color={canShare ? C.white : C.textTertiary} />}
            disabled={!canShare}
            variant={canShare ? 'solid' : 'muted'}
            onPress={() => setSharing(true)}
          />
          {isOwner && (
            <View style={styles.renew}>
              <TextButton
                label="重新生成链接"
                disabled={!invite || renewal.isRenewing}
                onPress={renewal.ask}
              />
            </View>
          )}
        </ScrollView>
      </Screen>
      <ConfirmDialog
        visible={renewal.isAsking}
        title="重新生成链接"
        message={
          isPrivate
            ? t('新链接生成后，旧链接将立即失效')
            : t(
                '新链接生成后，旧链接将立即失效。但知道旧链接的人能推算出新链接。只有开启“{setting}”，才能把他们拦在群外。',
                { setting: t('入群需我确认') },
              )
        }
        confirmLabel="确定"
        cancelLabel="取消"
        onConfirm={renewal.renew}
        onCancel={renewal.cancel}
      />
      <ShareCode
        isOpen={isSharing && canShare}
        onClose={() => setSharing(false)}
        code={code}
        fileName={`group-invite-${groupId.slice(0, 8)}-${ver}.png`}
        savedText="二维码已保存到相册"
        onForward={forward}
      />
      <Toast {...toast} />
    </View>
  );
}

function expiryText({ expiry }: LoadedGroupInvite, isInvalid: boolean): string {
  if (isInvalid) return '已过期';
  if (expiry === undefined) return '暂不可用';
  if (expiry === 0) return '永久';
  const end = new Date(expiry);
  const [month, day, hour, minute] = [
    end.getMonth() + 1,
    end.getDate(),
    end.getHours(),
    end.getMinutes(),
  ].map(twoDigits);
  return `${month}/${day} ${hour}:${minute}`;
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: S.lg, padding: S.lg },
  renew: { alignItems: 'center', paddingVertical: S.sm },
});
