import { useState } from 'react';
import { View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconCloseCircle44 } from '@/components/icons';
import { AnimatedBottomSheet } from '@/components/ui/animated-bottom-sheet';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { C } from '@/theme/tokens';
import { PinDots, PinKeypad, usePinScale } from './pin-pad';
import { REFUSAL_TEXTS, usePinCheck } from './use-pin-check';
import { usePinEntry } from './use-pin-entry';

const PROMPT = '请输入 6 位密码';

interface SetProps {
  title?: string;
  /** Gets the PIN after the user has typed it twice. */
  onDone: (pin: string) => void;
  onClose: () => void;
}

/** Asks for a new PIN. The sheet is open as long as it is mounted. */
export function SetPinSheet({ title = '设置密码', onDone, onClose }: SetProps) {
  const [first, setFirst] = useState('');
  const [isMismatch, setMismatch] = useState(false);
  const { filled, addDigit, removeDigit, clear } = usePinEntry(take);

  function take(pin: string): void {
    clear();
    if (!first) setFirst(pin);
    else if (first === pin) onDone(pin);
    else {
      setMismatch(true);
      setFirst('');
    }
  }

  return (
    <PinSheet
      title={title}
      subtitle={isMismatch ? '两次输入的密码不一致' : first ? '重复密码以确认' : PROMPT}
      error={isMismatch}
      filled={filled}
      onDigit={(digit) => {
        setMismatch(false);
        addDigit(digit);
      }}
      onBackspace={removeDigit}
      onClose={onClose}
    />
  );
}

interface VerifyProps {
  onPass: () => void;
  onClose: () => void;
}

/** Asks for the current PIN. The sheet is open as long as it is mounted. */
export function VerifyPinSheet({ onPass, onClose }: VerifyProps) {
  const { filled, refusal, isChecking, addDigit, removeDigit } = usePinCheck(onPass);
  return (
    <PinSheet
      title="输入密码"
      subtitle={refusal ? REFUSAL_TEXTS[refusal] : PROMPT}
      error={refusal !== undefined}
      filled={filled}
      disabled={isChecking}
      onDigit={addDigit}
      onBackspace={removeDigit}
      onClose={onClose}
    />
  );
}

interface Props {
  title: string;
  subtitle: string;
  error: boolean;
  filled: number;
  disabled?: boolean;
  onDigit: (digit: string) => void;
  onBackspace: () => void;
  onClose: () => void;
}

function PinSheet({ title, subtitle, error, filled, disabled, ...actions }: Props) {
  const { onDigit, onBackspace, onClose } = actions;
  const t = useT();
  const scale = usePinScale();
  const { bottom } = useSafeAreaInsets();
  const at = (top: number) =>
    ({ alignItems: 'center', left: 0, position: 'absolute', right: 0, top: top * scale }) as const;
  const line = { fontSize: 17 * scale, lineHeight: 22 * scale };

  return (
    <AnimatedBottomSheet
      visible
      aria-label={title}
      backdropColor="rgba(0, 0, 0, 0.5)"
      statusBarTranslucent
      onBackdropPress={onClose}
      onRequestClose={onClose}
      panelStyle={{
        backgroundColor: C.bgPage,
        borderTopLeftRadius: 38 * scale,
        borderTopRightRadius: 38 * scale,
        height: 448 * scale + bottom,
      }}
    >
      <View style={at(8)}>
        <View
          style={{
            backgroundColor: C.sheetGrabber,
            borderRadius: 2 * scale,
            height: 4 * scale,
            width: 36 * scale,
          }}
        />
      </View>
      <View style={at(27)}>
        <AppText role="heading" style={{ ...line, color: C.ink, fontWeight: '600' }}>
          {title}
        </AppText>
      </View>
      <View style={at(80)}>
        <AppText aria-live="polite" style={{ ...line, color: error ? C.danger : C.textSecondary }}>
          {subtitle}
        </AppText>
      </View>
      <View style={at(132)}>
        <PinDots tone="sheet" filled={filled} error={error} />
      </View>
      <View style={at(212)}>
        <PinKeypad tone="sheet" disabled={disabled} onDigit={onDigit} onBackspace={onBackspace} />
      </View>
      <Pressable
        role="button"
        aria-label={t('关闭')}
        hitSlop={12}
        onPress={onClose}
        style={{ left: 16 * scale, position: 'absolute', top: 16 * scale }}
      >
        <IconCloseCircle44 size={44 * scale} />
      </Pressable>
    </AnimatedBottomSheet>
  );
}
