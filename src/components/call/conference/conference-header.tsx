import { Pressable, StyleSheet, View } from 'react-native';
import { useCallElapsed } from '@/components/call/hooks/use-call-elapsed';
import { IconCallMinimize24, IconConfMore16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { participantsLine } from '@/services/chat/view/meeting-view';
import type { ConferenceState } from '@/services/conference/conference-store';
import { conversationIdForGroup, displayName, useConversation } from '@/state/chats';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { FontFamily, S } from '@/theme/tokens';

interface Props {
  conference: ConferenceState;
  joined: boolean;
  onMinimize: () => void;
  onMore: () => void;
}

export function ConferenceHeader({ conference, joined, onMinimize, onMore }: Props) {
  const t = useT();
  const group = useConversation(conversationIdForGroup(conference.groupId) ?? '');
  return (
    <View style={styles.header}>
      <Pressable
        role="button"
        aria-label={t('缩小')}
        hitSlop={S.md}
        onPress={onMinimize}
        style={styles.minimize}
      >
        <IconCallMinimize24 color={ConfColors.text} />
      </Pressable>
      <View style={styles.texts}>
        <AppText role="heading" raw numberOfLines={1} style={styles.title}>
          {group ? displayName(group) : t('群会议')}
        </AppText>
        {joined && <Attendance conference={conference} />}
      </View>
      <View style={styles.more}>
        {joined && (
          <Pressable role="button" aria-label={t('更多')} hitSlop={S.md} onPress={onMore}>
            <IconConfMore16 size={24} color={ConfColors.text} />
          </Pressable>
        )}
      </View>
    </View>
  );
}

/** Apart from the header, as it is drawn anew each second. */
function Attendance({ conference: { members, startedAt } }: { conference: ConferenceState }) {
  const elapsedMs = useCallElapsed(startedAt);
  return (
    <AppText raw numberOfLines={1} style={styles.attendance}>
      {participantsLine(members.length, elapsedMs)}
    </AppText>
  );
}

const styles = StyleSheet.create({
  header: {
    alignItems: 'center',
    flexDirection: 'row',
    marginBottom: ConfMetrics.headerToCard,
    marginTop: ConfMetrics.headerTop,
    paddingHorizontal: ConfMetrics.padH,
  },
  minimize: { width: 24 },
  more: { width: 24 },
  texts: {
    alignItems: 'center',
    flex: 1,
    gap: ConfMetrics.headerLineGap,
    justifyContent: 'center',
    minHeight: 44,
    minWidth: 0,
    paddingHorizontal: S.md,
  },
  title: { color: ConfColors.text, fontFamily: FontFamily.bold, fontSize: 17, lineHeight: 20.4 },
  attendance: { color: ConfColors.subText, fontSize: 13, lineHeight: 18 },
});
