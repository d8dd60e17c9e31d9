import { router, useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { useAnnouncement } from '@/components/groups/hooks/use-announcement';
import { type Group, useGroup } from '@/components/groups/hooks/use-group';
import { AppText } from '@/components/ui/app-text';
import { Screen, ScreenMessageText } from '@/components/ui/screen';
import { Spinner } from '@/components/ui/spinner';
import { TextButton } from '@/components/ui/text-button';
import { useEveryMinute } from '@/hooks/use-every-minute';
import { usePersonAvatar, usePersonName } from '@/hooks/use-person';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useT } from '@/i18n/i18n';
import { receivedDid } from '@/lib/received-values';
import { announceByline } from '@/services/groups/announcements/announcement-byline';
import type { Announcement } from '@/services/groups/announcements/announcement-envelope';
import { refreshAnnouncement } from '@/services/groups/announcements/announcement-service';
import {
  getAnnouncement,
  getAnnouncementBannerId,
  hydrateAnnouncementSeen,
  markAnnouncementBodySeen,
} from '@/services/groups/announcements/announcement-state';
import { UNKNOWN_ANNOUNCEMENT } from '@/services/groups/announcements/create-announcement-state';
import { useAuth } from '@/state/chats';
import { C, R, S, T } from '@/theme/tokens';

/** The announcement that a group's owner has written for all members. */
export default function GroupAnnouncementScreen() {
  const conversation = useRouteConversation();
  const group = useGroup(conversation);
  const announcement = useAnnouncement(group.groupId);
  const { hasEnc, plain } = announcement;
  const { isOver, readAgain } = useReading(group);

  const edit = () =>
    router.push({ pathname: '/group-announcement-edit', params: { id: conversation?.id } });
  return (
    <Screen title="群公告" right={group.isOwner && <TextButton label="编辑" onPress={edit} />}>
      {group.groupId ? (
        <ScrollView contentContainerStyle={styles.content}>
          <View style={styles.card}>
            {plain ? (
              <>
                <AppText raw selectable style={styles.text}>
                  {plain.text}
                </AppText>
                <Byline {...plain} />
              </>
            ) : hasEnc ? (
              <Notice
                title="暂时读不出群公告"
                hint="本机缺少这条公告所用的群密钥,群主重新发布后即可查看"
              />
            ) : !group.isMember || announcement !== UNKNOWN_ANNOUNCEMENT ? (
              <Notice title="还没有群公告" hint="群主可编辑群公告，成员可见" />
            ) : isOver ? (
              <TextButton label="加载失败 · 重试" onPress={readAgain} />
            ) : (
              <Spinner />
            )}
          </View>
        </ScrollView>
      ) : (
        group.isReady && <ScreenMessageText>群组不存在</ScreenMessageText>
      )}
    </Screen>
  );
}

/**
 * Fetches the announcement and marks it as read. If a newer announcement arrives after that, it
 * stays unread, because the user may not notice it.
 */
function useReading({ groupId, isPrivate, isMember }: Group) {
  const { did } = useAuth();
  /** Whether the attempt to fetch the announcement has ended, successfully or not. */
  const [isOver, setOver] = useState(false);
  const [attempt, setAttempt] = useState(0);
  useFocusEffect(
    useCallback(() => {
      if (!isMember || !did) return;
      let isShown = true;
      const read = async () => {
        const [{ plain }] = await Promise.all([
          refreshAnnouncement(did, groupId, isPrivate),
          hydrateAnnouncementSeen(did, groupId),
        ]);
        const bannerId = getAnnouncementBannerId(did, groupId);
        const isSame = plain && plain.text === getAnnouncement(groupId).plain?.text;
        if (!isShown) return;
        setOver(true);
        if (bannerId && isSame) await markAnnouncementBodySeen(did, groupId, bannerId);
      };
      setOver(false);
      void read();
      return () => {
        isShown = false;
      };
    }, [did, groupId, isPrivate, isMember, attempt]),
  );
  return { isOver, readAgain: () => setAttempt(attempt + 1) };
}

/** The announcement's author and age. In private groups the author is unknown. */
function Byline({ by, at }: Announcement) {
  // The React Compiler must not cache the announcement's age, because it can't see that the time
  // changes.
  'use no memo';
  useEveryMinute();
  const t = useT();
  const author = receivedDid(by);
  const avatar = usePersonAvatar(author);
  const name = usePersonName(author);
  return (
    <View style={styles.byline}>
      {author && <Avatar {...avatar} size={20} />}
      <AppText raw numberOfLines={1} style={[styles.hint, styles.author]}>
        {announceByline(name, at, t)}
      </AppText>
    </View>
  );
}

const Notice = ({ title, hint }: { title: string; hint: string }) => (
  <>
    <AppText style={styles.text}>{title}</AppText>
    <AppText style={styles.hint}>{hint}</AppText>
  </>
);

const styles = StyleSheet.create({
  content: { padding: S.lg },
  card: { backgroundColor: C.white, borderRadius: R.lg, gap: S.md, padding: S.lg },
  text: { ...T.body, color: C.ink },
  byline: { alignItems: 'center', flexDirection: 'row', gap: S.sm },
  hint: { ...T.caption, color: C.textSecondary },
  author: { flex: 1 },
});
