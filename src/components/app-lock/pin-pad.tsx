import { useEffect, useEffectEvent } from 'react';
import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { IconBackspace24, IconLockBackspace30, LOCK_BACKSPACE_W } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import { onDigitKeys } from '@/platform/input/digit-keys';
import { PIN_LENGTH } from '@/services/app-lock/lock-policy';
import { DESIGN_W } from '@/theme/layout-constants';
import { C } from '@/theme/tokens';

/**
 * The look of the dots and keys: "lock" for the lock screen, "sheet" for the sheets in the
 * settings.
 */
type PinTone = 'lock' | 'sheet';

/**
 * In a window lower than this everything is drawn smaller, otherwise the last row of keys wouldn't
 * fit.
 */
const LEAST_HEIGHT = 640;

const BACKSPACE = 'Backspace';
const ROWS = [
  ['1', '2', '3'],
  ['4', '5', '6'],
  ['7', '8', '9'],
  ['', '0', BACKSPACE],
];

/** The factor by which all sizes are multiplied. It follows the window when the phone is turned. */
export function usePinScale(): number {
  const { height } = useWindowDimensions();
  return Math.min(usePageWidth() / DESIGN_W, height / LEAST_HEIGHT);
}

interface DotsProps {
  filled: number;
  tone: PinTone;
  error: boolean;
}

export function PinDots({ filled, tone, error }: DotsProps) {
  const scale = usePinScale();
  return (
    <View style={{ flexDirection: 'row', gap: (tone === 'lock' ? 30 : 10) * scale }}>
      {Array.from({ length: PIN_LENGTH }, (_, place) => (
        <Slot
          key={place}
          id={`pin-slot-${place}`}
          {...{ tone, error, scale }}
          isFilled={place < filled}
        />
      ))}
    </View>
  );
}

interface SlotProps extends Omit<DotsProps, 'filled'> {
  id: string;
  scale: number;
  isFilled: boolean;
}

function Slot({ id, tone, error, scale, isFilled }: SlotProps) {
  if (tone === 'lock') {
    const color = error ? C.danger : C.white;
    return (
      <View
        testID={id}
        style={[
          circle(12 * scale),
          { borderColor: color, borderWidth: 1.5 * scale },
          (isFilled || error) && filled(12 * scale, color),
        ]}
      />
    );
  }
  return (
    <View
      testID={id}
      style={[styles.square, { borderRadius: 8 * scale, height: 50 * scale, width: 50 * scale }]}
    >
      {isFilled && (
        <View style={[circle(10 * scale), filled(10 * scale, error ? C.danger : C.inkAccent)]} />
      )}
    </View>
  );
}

interface KeypadProps {
  tone: PinTone;
  onDigit: (digit: string) => void;
  onBackspace: () => void;
  disabled?: boolean;
}

/** The keys for typing a PIN. In browsers, the digits on the keyboard work, too. */
export function PinKeypad({ tone, onDigit, onBackspace, disabled = false }: KeypadProps) {
  const scale = usePinScale();
  const look = LOOKS[tone];
  const press = (key: string) => (key === BACKSPACE ? onBackspace() : onDigit(key));

  const type = useEffectEvent(press);
  useEffect(() => {
    if (!disabled) return onDigitKeys((key) => type(key));
  }, [disabled]);

  return (
    <View style={{ gap: look.gapDown * scale }}>
      {ROWS.map((keys, place) => (
        <View
          key={keys[0]}
          testID={`pin-row-${place}`}
          style={{ flexDirection: 'row', gap: look.gapAcross * scale }}
        >
          {keys.map((name) => (
            <Key
              key={name}
              {...{ name, tone, scale, disabled }}
              onPress={name ? () => press(name) : undefined}
            />
          ))}
        </View>
      ))}
    </View>
  );
}

interface KeyProps {
  name: string;
  tone: PinTone;
  scale: number;
  disabled: boolean;
  /** Called when the key is pressed. Missing for the empty place beside the zero. */
  onPress?: () => void;
}

function Key({ name, tone, scale, disabled, onPress }: KeyProps) {
  const t = useT();
  const { width, height, radius, digit, digitFill, backspaceFill } = LOOKS[tone];
  const size = { borderRadius: radius * scale, height: height * scale, width: width * scale };
  if (!onPress) return <View style={size} />;

  const isBackspace = name === BACKSPACE;
  return (
    <Pressable
      role="button"
      aria-label={isBackspace ? t('删除') : name}
      testID={isBackspace ? 'pin-backspace' : `pin-key-${name}`}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.key,
        size,
        { backgroundColor: isBackspace ? backspaceFill : digitFill },
        pressed && styles.pressed,
        disabled && styles.disabled,
      ]}
    >
      {isBackspace ? (
        <BackspaceGlyph tone={tone} scale={scale} />
      ) : (
        <AppText
          raw
          // The line of a larger text is higher than its key, so phones would show the digit in the
          // wrong place or not at all. `maxFontSizeMultiplier` isn't enough, because Android doesn't
          // apply it to `lineHeight`.
          allowFontScaling={false}
          style={{ color: digit.color, fontSize: digit.size * scale, lineHeight: height * scale }}
        >
          {name}
        </AppText>
      )}
    </Pressable>
  );
}

const BackspaceGlyph = ({ tone, scale }: Pick<KeyProps, 'tone' | 'scale'>) =>
  tone === 'lock' ? (
    <IconLockBackspace30 width={LOCK_BACKSPACE_W * scale} />
  ) : (
    <IconBackspace24 size={24 * scale} color={C.textSlate} />
  );

const LOOKS = {
  lock: {
    width: 80,
    height: 80,
    radius: 40,
    gapAcross: 30,
    gapDown: 25,
    digit: { color: C.white, size: 40 },
    digitFill: 'rgba(164, 147, 209, 0.35)',
    backspaceFill: 'rgba(255, 255, 255, 0.14)',
  },
  sheet: {
    width: 125,
    height: 47,
    radius: 8.5,
    gapAcross: 6,
    gapDown: 6,
    digit: { color: C.black, size: 23 },
    digitFill: C.white,
    backspaceFill: 'transparent',
  },
};

const circle = (size: number) => ({ borderRadius: size / 2, height: size, width: size });

/**
 * Fills a circle with its border, too: contrast themes of browsers leave out all backgrounds, and
 * nobody would see how many digits they have typed.
 */
const filled = (size: number, color: string) => ({
  backgroundColor: color,
  borderColor: color,
  borderWidth: size / 2,
});

const styles = StyleSheet.create({
  square: { alignItems: 'center', backgroundColor: C.white, justifyContent: 'center' },
  /**
   * The keys can't be selected, because quick presses in a browser would select the digits as text.
   */
  key: { alignItems: 'center', justifyContent: 'center', userSelect: 'none' },
  pressed: { opacity: 0.6 },
  disabled: { opacity: 0.4 },
});
