import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { IconCheck20, IconCloseThin20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { TwoLines } from '@/components/ui/two-lines';
import { usePersonAvatar, usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { formatListTime } from '@/lib/time-format';
import { Pressable } from '@/platform/views/pressable';
import type { JoinApplication } from '@/services/groups/requests/group-types';
import { C, R, S, T } from '@/theme/tokens';

/** Enough lines for the longest text that an applicant can write to the group's owner. */
const MEMO_LINES = 6;

interface Props {
  application: JoinApplication;
  isBusy: boolean;
  onDecide: (approve: boolean) => void;
}

export function JoinRequestCard({ application, isBusy, onDecide }: Props) {
  const { applicantDid, memo, appliedAt } = application;
  const t = useT();
  const name = usePersonName(applicantDid);
  const avatar = usePersonAvatar(applicantDid);
  return (
    <View style={styles.card}>
      <Avatar {...avatar} size={40} />
      <TwoLines
        title={name}
        sub={memo}
        subLines={MEMO_LINES}
        titleStyle={styles.name}
        subStyle={styles.memo}
      />
      <View style={styles.end}>
        <AppText raw style={styles.time}>
          {appliedAt ? formatListTime(appliedAt) : ''}
        </AppText>
        <View style={styles.answers}>
          <Answer
            label={t('通过 {name} 的入群申请', { name })}
            isBusy={isBusy}
            onPress={() => onDecide(true)}
            style={styles.approve}
          >
            <IconCheck20 size={18} color={C.inkAccent} />
          </Answer>
          <Answer
            label={t('拒绝 {name} 的入群申请', { name })}
            isBusy={isBusy}
            onPress={() => onDecide(false)}
            style={styles.reject}
          >
            <IconCloseThin20 size={16} color={C.textSlate} />
          </Answer>
        </View>
      </View>
    </View>
  );
}

interface AnswerProps {
  label: string;
  isBusy: boolean;
  onPress: () => void;
  style: object;
  children: ReactNode;
}

const Answer = ({ label, isBusy, onPress, style, children }: AnswerProps) => (
  <Pressable
    role="button"
    aria-label={label}
    disabled={isBusy}
    hitSlop={4}
    onPress={onPress}
    style={({ pressed }) => [styles.answer, style, (pressed || isBusy) && styles.dimmed]}
  >
    {children}
  </Pressable>
);

const styles = StyleSheet.create({
  card: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderColor: C.borderStrong,
    borderRadius: R.lg,
    borderWidth: 1,
    flexDirection: 'row',
    gap: S.md,
    padding: S.md,
  },
  name: { ...T.bodyMedium, color: C.ink },
  memo: { ...T.caption, color: C.textSecondary },
  end: { alignItems: 'flex-end', gap: 6 },
  time: { ...T.label, color: C.textTertiary },
  answers: { flexDirection: 'row', gap: S.md },
  answer: {
    alignItems: 'center',
    borderRadius: R.pill,
    height: 36,
    justifyContent: 'center',
    width: 36,
  },
  approve: { backgroundColor: C.surfaceLilacSoft },
  reject: { borderColor: C.borderStrong, borderWidth: 1 },
  dimmed: { opacity: 0.7 },
});
