import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { bodyOf } from '@/lib/did';
import type { MeetingRecord } from '@/services/chat/chat-records';
import {
  meetingEndedTitle,
  meetingRecordSubtitle,
  meetingStartedText,
} from '@/services/chat/view/meeting-view';
import { useAuth } from '@/state/chats';
import { C, R, S } from '@/theme/tokens';

/** A card among a group's messages that says that a meeting has started, or how it ended. */
export function MeetingRecordCard({ info }: { info: MeetingRecord }) {
  // The texts depend on the current language, which the React Compiler doesn't track.
  'use no memo';
  const { hostDid, kind, mediaType } = info;
  const t = useT();
  const { did } = useAuth();
  const hostName = usePersonName(hostDid);
  const host = did && bodyOf(hostDid) === bodyOf(did) ? t('我') : hostName;

  if (kind === 'started') {
    return (
      <View style={styles.row}>
        <View style={styles.notice}>
          <AppText raw style={styles.small}>
            {meetingStartedText(host, mediaType)}
          </AppText>
        </View>
      </View>
    );
  }
  return (
    <View style={styles.row}>
      <View style={styles.card}>
        <AppText raw style={styles.title}>
          {meetingEndedTitle(mediaType)}
        </AppText>
        <AppText raw style={styles.small}>
          {meetingRecordSubtitle(info, host)}
        </AppText>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  row: { alignItems: 'center', marginVertical: S.xs, paddingHorizontal: 64 },
  notice: {
    backgroundColor: C.dividerAlt,
    borderRadius: R.md,
    maxWidth: '100%',
    paddingHorizontal: S.md,
    paddingVertical: S.xs,
  },
  card: {
    backgroundColor: C.white,
    borderColor: C.borderStrong,
    borderRadius: R.md,
    borderWidth: 1,
    gap: S.xs,
    maxWidth: '100%',
    paddingHorizontal: S.lg,
    paddingVertical: 10,
  },
  title: { color: C.ink, fontSize: 14, fontWeight: '500', lineHeight: 16.8, textAlign: 'center' },
  small: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4, textAlign: 'center' },
});
