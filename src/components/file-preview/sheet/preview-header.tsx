import type { ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { FileNameText } from '@/components/file-preview/file-name-text';
import { IconChevronLeft24, IconCloseThin20, IconMoreDots24 } from '@/components/icons';
import { useT } from '@/i18n/i18n';
import { C, S, T } from '@/theme/tokens';
import { PreviewTitle } from './preview-title';

export const BUTTON_SIDE = 44;

export const HEADER_HEIGHT = BUTTON_SIDE + 2 * S.md;

/** Border and shadow of elements that float above the preview's content. */
export const FLOATING = {
  borderColor: C.divider,
  borderWidth: 1,
  boxShadow: '0px 4px 16px rgba(15, 22, 34, 0.08)',
};

interface Props {
  name: string;
  /**
   * Whether the shown file belongs to an archive. The back button then returns to the archive's
   * list.
   */
  isEntry: boolean;
  isFloating: boolean;
  canDrag: boolean;
  onBack: () => void;
  onClose: () => void;
  onMore: () => void;
}

export function PreviewHeader(props: Props) {
  const { name, isEntry, isFloating, canDrag, onBack, onClose, onMore } = props;
  const t = useT();
  const floating = isFloating && styles.floating;
  return (
    <HeaderRow>
      <RoundButton label={t(isEntry ? '返回' : '关闭')} onPress={onBack} style={floating}>
        {isEntry ? <IconChevronLeft24 /> : <IconCloseThin20 size={isFloating ? 20 : 22} />}
      </RoundButton>
      <PreviewTitle
        enabled={canDrag}
        onDismiss={onClose}
        style={[styles.title, floating || styles.wide]}
      >
        <FileNameText centered name={name} style={styles.name} />
      </PreviewTitle>
      <RoundButton label={t('更多')} onPress={onMore} style={floating}>
        <IconMoreDots24 />
      </RoundButton>
    </HeaderRow>
  );
}

/** The row at the top of the preview, with the header or the search field. */
export const HeaderRow = ({ children }: { children: ReactNode }) => (
  <View style={styles.row}>{children}</View>
);

interface RoundButtonProps {
  label: string;
  onPress: () => void;
  disabled?: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

export const RoundButton = ({ label, onPress, disabled, style, children }: RoundButtonProps) => (
  <Pressable
    role="button"
    aria-label={label}
    disabled={disabled}
    onPress={onPress}
    style={({ pressed }) => [styles.round, style, (pressed || disabled) && styles.faint]}
  >
    {children}
  </Pressable>
);

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: HEADER_HEIGHT,
    justifyContent: 'space-between',
    left: 0,
    paddingHorizontal: S.lg,
    position: 'absolute',
    right: 0,
    top: 0,
  },
  round: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: BUTTON_SIDE / 2,
    height: BUTTON_SIDE,
    justifyContent: 'center',
    width: BUTTON_SIDE,
  },
  faint: { opacity: 0.5 },
  floating: FLOATING,
  title: {
    backgroundColor: C.white,
    borderRadius: BUTTON_SIDE / 2,
    cursor: 'auto',
    flexShrink: 1,
    height: BUTTON_SIDE,
    justifyContent: 'center',
    minWidth: 0,
    paddingHorizontal: S.lg,
  },
  wide: { flexGrow: 1 },
  name: { ...T.bodyMedium, color: C.ink },
});
