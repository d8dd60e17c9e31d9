import { ChoiceSheet } from '@/components/ui/choice-sheet';
import type { LockTiming } from '@/services/app-lock/lock-policy';
import { C } from '@/theme/tokens';
import { LOCK_TIMING_LABEL, LOCK_TIMING_ORDER } from './timing-labels';

interface Props {
  value: LockTiming;
  onPick: (timing: LockTiming) => void;
  onClose: () => void;
}

/** Asks after how long in the background the app locks. */
export const AutoLockSheet = (props: Props) => (
  <ChoiceSheet
    title="自动锁定"
    choices={LOCK_TIMING_ORDER.map((value) => ({ value, label: LOCK_TIMING_LABEL[value] }))}
    tint={C.link}
    testID="auto-lock"
    {...props}
  />
);
