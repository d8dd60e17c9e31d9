import { ChoiceSheet } from '@/components/ui/choice-sheet';
import type { PreviewLevel } from '@/services/push/notify-rules';
import { C } from '@/theme/tokens';

export const PREVIEW_LEVEL_LABEL: Record<PreviewLevel, string> = {
  sender: '你有一条新消息',
  hidden: '隐藏发件人与内容',
};

const PREVIEW_LEVEL_SUB: Record<PreviewLevel, string> = {
  sender: '仅显发件人不显示内容',
  hidden: '仅提示有新通知',
};

const PREVIEW_LEVEL_ORDER: readonly PreviewLevel[] = ['sender', 'hidden'];

interface Props {
  value: PreviewLevel;
  onPick: (level: PreviewLevel) => void;
  onClose: () => void;
}

/** Asks whether notifications tell who has written or called. */
export const PreviewLevelSheet = (props: Props) => (
  <ChoiceSheet
    title="通知预览"
    choices={PREVIEW_LEVEL_ORDER.map((value) => ({
      value,
      label: PREVIEW_LEVEL_LABEL[value],
      sub: PREVIEW_LEVEL_SUB[value],
    }))}
    tint={C.inkAccent}
    testID="preview-level"
    {...props}
  />
);
