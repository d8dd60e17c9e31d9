import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import { useGroupJoin } from '@/components/groups/hooks/use-group-join';
import { IconLock16, IconReceiptClock11 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { LengthCounter } from '@/components/ui/length-counter';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Screen } from '@/components/ui/screen';
import { Spinner } from '@/components/ui/spinner';
import { TextButton } from '@/components/ui/text-button';
import { TextField } from '@/components/ui/text-field';
import { useRouteParams } from '@/hooks/use-route-params';
import { cutText } from '@/lib/cut-text';
import { receivedMessageName } from '@/lib/received-values';
import { C, R, S, T } from '@/theme/tokens';

const MEMO_MAX = 40;

/** Shows an invitation to a group, and lets the user accept it. */
export default function GroupJoinScreen() {
  const { gid = '', ver = '0', link, card } = useRouteParams<'gid' | 'ver' | 'link' | 'card'>();
  const joining = useGroupJoin({
    ...{ groupId: link ? '' : gid, ver: Number(ver), link },
    card: receivedMessageName(card),
  });
  const { finding, isWaiting, isBusy, lookAgain, join, apply } = joining;
  const joinButton = (
    <PrimaryButton label={isBusy ? '加入中…' : '加入群聊'} disabled={isBusy} onPress={join} />
  );

  if (link) {
    return (
      <Page
        picture={<Tile Icon={IconLock16} />}
        name="隐私群邀请"
        about="成员身份互相隐藏 · 端到端加密"
      >
        {joinButton}
      </Page>
    );
  }
  if (finding === 'looking') {
    return (
      <Page>
        <Spinner size="large" />
      </Page>
    );
  }
  if (finding === 'unreachable') {
    return (
      <Page>
        <TextButton label="加载失败 · 重试" onPress={lookAgain} />
      </Page>
    );
  }
  if (finding === 'expired') {
    return (
      <Page title="邀请链接" picture={<Tile Icon={IconReceiptClock11} />} name="邀请链接已失效" />
    );
  }

  const { groupId, name, confirmJoin } = finding;
  return (
    <Page
      picture={<GroupAvatar groupId={groupId} size={72} />}
      name={name || '群聊'}
      isNameRaw={!!name}
    >
      {isWaiting && (
        <View style={styles.waiting}>
          <AppText style={styles.waitingText}>待群主确认</AppText>
        </View>
      )}
      {!isWaiting && (confirmJoin ? <Application isBusy={isBusy} onSend={apply} /> : joinButton)}
    </Page>
  );
}

interface ApplicationProps {
  isBusy: boolean;
  onSend: (memo: string) => void;
}

function Application({ isBusy, onSend }: ApplicationProps) {
  const [memo, setMemo] = useState('');
  return (
    <>
      <TextField
        maxLength={MEMO_MAX}
        onChangeText={(text) => setMemo(cutText(text, MEMO_MAX))}
        placeholder="留言（选填）"
        right={<LengthCounter text={memo} max={MEMO_MAX} />}
        value={memo}
      />
      <PrimaryButton label="申请加入" disabled={isBusy} onPress={() => onSend(memo)} />
    </>
  );
}

interface PageProps {
  title?: string;
  picture?: ReactNode;
  name?: string;
  /** Whether `name` is the group's own name, which isn't translated. */
  isNameRaw?: boolean;
  about?: string;
  children?: ReactNode;
}

const Page = ({ title = '加入群聊', picture, name, isNameRaw, about, children }: PageProps) => (
  <Screen title={title} edges={['top', 'bottom']}>
    <View style={styles.page}>
      {picture}
      {name && (
        <AppText raw={isNameRaw} role="heading" numberOfLines={2} style={styles.name}>
          {name}
        </AppText>
      )}
      {about && <AppText style={styles.about}>{about}</AppText>}
      {children && <View style={styles.ways}>{children}</View>}
    </View>
  </Screen>
);

const Tile = ({ Icon }: { Icon: typeof IconLock16 }) => (
  <View style={styles.tile}>
    <Icon size={30} color={C.inkAccent} />
  </View>
);

const styles = StyleSheet.create({
  page: { alignItems: 'center', gap: S.md, paddingHorizontal: S.xl, paddingTop: 48 },
  tile: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: R.xl,
    height: 72,
    justifyContent: 'center',
    width: 72,
  },
  name: { ...T.titleSm, color: C.ink, marginTop: S.sm, textAlign: 'center' },
  about: { ...T.caption, color: C.textSecondary, textAlign: 'center' },
  ways: { alignSelf: 'stretch', gap: S.lg, marginTop: S.xl },
  waiting: {
    alignItems: 'center',
    backgroundColor: C.borderStrong,
    borderRadius: R.button,
    height: 50,
    justifyContent: 'center',
  },
  waitingText: { ...T.buttonText, color: C.textSecondary },
});
