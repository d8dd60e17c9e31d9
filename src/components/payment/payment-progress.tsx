import { StyleSheet, View } from 'react-native';
import Svg, { Circle, Polyline } from 'react-native-svg';
import { TurningBox } from '@/components/ui/turning-box';
import { C } from '@/theme/tokens';

const RADIUS = 28;
const STROKE = 8.650407;
const TURN_MS = 1000;

/** `RADIUS` ends in the middle of the ring's line, so half of the line lies outside. */
export const RING_OVERHANG = STROKE / 2;
/** Width and height of the ring. */
export const RING_BOX = 2 * (RADIUS + RING_OVERHANG);

const LENGTH = 2 * Math.PI * RADIUS;
const ARC_LENGTH = 2.8186 * RADIUS;
const ARC_START_DEGREES = 820.548 / Math.PI;

const DISC_SIZE = 72;
const CHECK_SIZE = 36;

interface RingProps {
  color: string;
  /** Draws a full ring instead of an arc. */
  full?: boolean;
  spin?: boolean;
}

export function SpinnerRing({ color, full = false, spin = false }: RingProps) {
  const ring = <Ring color={color} full={full} />;
  if (!spin) return <View style={styles.ring}>{ring}</View>;
  return (
    <TurningBox size={RING_BOX} period={TURN_MS}>
      {ring}
    </TurningBox>
  );
}

function Ring({ color, full }: Pick<RingProps, 'color' | 'full'>) {
  const centre = RING_BOX / 2;
  const circle = { cx: centre, cy: centre, r: RADIUS, strokeWidth: STROKE, fill: 'none' };
  return (
    <Svg width={RING_BOX} height={RING_BOX}>
      <Circle {...circle} stroke={C.borderStrong} />
      <Circle
        {...circle}
        stroke={color}
        strokeDasharray={[full ? LENGTH : ARC_LENGTH, LENGTH]}
        strokeLinecap="round"
        transform={`rotate(${ARC_START_DEGREES} ${centre} ${centre})`}
      />
    </Svg>
  );
}

export function SuccessDisc() {
  return (
    <View style={styles.disc}>
      <Svg width={CHECK_SIZE} height={CHECK_SIZE}>
        <Polyline
          points="9,18.5 15,24.5 27,11.5"
          fill="none"
          stroke={C.white}
          strokeLinecap="round"
          strokeLinejoin="round"
          strokeWidth={4}
        />
      </Svg>
    </View>
  );
}

const styles = StyleSheet.create({
  ring: { height: RING_BOX, width: RING_BOX },
  disc: {
    alignItems: 'center',
    backgroundColor: C.callAccept,
    borderRadius: DISC_SIZE / 2,
    height: DISC_SIZE,
    justifyContent: 'center',
    width: DISC_SIZE,
  },
});
