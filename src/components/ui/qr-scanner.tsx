import { useIsFocused } from 'expo-router';
import { useEffect, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconChevronLeft24 } from '@/components/icons';
import { useBackPress } from '@/hooks/use-back-press';
import { useCameraPermission } from '@/hooks/use-camera-permission';
import { useT } from '@/i18n/i18n';
import { CameraView, canReadPictures, readCodeFromPicture } from '@/platform/media/camera';
import { C, S, T } from '@/theme/tokens';
import { AppText } from './app-text';
import { NAV_HEIGHT } from './nav-bar';
import { PermissionFullPage } from './permission-full-page';
import { Screen } from './screen';

const FRAME = 240;
const CORNER = 28;

interface Props {
  title?: string;
  /** Text below the frame. */
  hint?: string;
  /** Receives one code. The next one is reported only after `resume` was called. */
  onCode: (text: string, resume: () => void) => void;
  onBack: () => void;
}

/**
 * Fills the page with the camera's picture and reads QR codes, once the user has allowed the
 * camera.
 */
export function QrScanner({ title, hint, onCode, onBack }: Props) {
  const { permission, openOrAsk } = useCameraPermission();
  const { isPaused, read } = useOneCode(onCode);
  const isInFront = useIsFocused();
  const [hasCamera, setHasCamera] = useState(true);
  const text = hasCamera ? hint : '没有可用的摄像头';
  useBackPress(true, onBack);

  if (!permission) return <View style={styles.page} />;
  if (!permission.granted) {
    return (
      <Screen title="相机" onBack={onBack} background={C.bgPage}>
        <PermissionFullPage scene="camera" onOpenSettings={openOrAsk} />
        {canReadPictures && <PictureButton color={C.inkAccent} onCode={read} />}
      </Screen>
    );
  }
  return (
    <View style={styles.page}>
      {/* The camera stops while a call covers this page, because the call may need it. */}
      {isInFront && (
        <CameraView
          facing="back"
          onCode={isPaused ? undefined : read}
          onStart={setHasCamera}
          style={StyleSheet.absoluteFill}
        />
      )}
      <View style={styles.aim}>
        <View style={styles.frame}>
          {CORNERS.map((corner, index) => (
            <View key={index} style={[styles.corner, corner]} />
          ))}
        </View>
        <View style={styles.hintBox}>
          {text ? <AppText style={styles.hint}>{text}</AppText> : null}
        </View>
      </View>
      <TopBar title={title} onBack={onBack} />
      {canReadPictures && (
        <View style={styles.bottom}>
          <PictureButton color={C.white} onCode={read} />
        </View>
      )}
    </View>
  );
}

/**
 * Reports one code and ignores all others until `resume` is called. The camera sees the same code
 * many times, even before `isPaused` reaches it.
 */
function useOneCode(onCode: Props['onCode']) {
  const isBusy = useRef(false);
  const [isPaused, setPaused] = useState(false);

  function pause(paused: boolean): void {
    isBusy.current = paused;
    setPaused(paused);
  }

  // After the user has left the screen, a late code must not open anything.
  useEffect(() => {
    isBusy.current = false;
    return () => {
      isBusy.current = true;
    };
  }, []);

  return {
    isPaused,
    read(text: string): void {
      if (isBusy.current) return;
      pause(true);
      onCode(text, () => pause(false));
    },
  };
}

function TopBar({ title, onBack }: Pick<Props, 'title' | 'onBack'>) {
  const t = useT();
  const { top } = useSafeAreaInsets();
  return (
    <View style={[styles.bar, { top }]}>
      <Pressable role="button" aria-label={t('返回')} onPress={onBack} style={styles.slot}>
        <IconChevronLeft24 color={C.white} />
      </Pressable>
      {title && (
        <AppText role="heading" numberOfLines={1} style={styles.title}>
          {title}
        </AppText>
      )}
      <View style={styles.slot} />
    </View>
  );
}

function PictureButton({ color, onCode }: { color: string; onCode: (text: string) => void }) {
  const { bottom } = useSafeAreaInsets();

  async function choose() {
    const text = await readCodeFromPicture();
    if (text !== null) onCode(text);
  }

  return (
    <Pressable
      role="button"
      onPress={choose}
      style={[styles.picture, { paddingBottom: bottom + S.lg }]}
    >
      <AppText style={[T.buttonText, { color }]}>从相册中选择</AppText>
    </Pressable>
  );
}

const LINE = 3;
const CORNERS = [
  { borderLeftWidth: LINE, borderTopLeftRadius: S.md, borderTopWidth: LINE, left: 0, top: 0 },
  { borderRightWidth: LINE, borderTopRightRadius: S.md, borderTopWidth: LINE, right: 0, top: 0 },
  {
    borderBottomLeftRadius: S.md,
    borderBottomWidth: LINE,
    borderLeftWidth: LINE,
    bottom: 0,
    left: 0,
  },
  {
    borderBottomRightRadius: S.md,
    borderBottomWidth: LINE,
    borderRightWidth: LINE,
    bottom: 0,
    right: 0,
  },
];

const styles = StyleSheet.create({
  page: { backgroundColor: C.black, flex: 1 },
  aim: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  /**
   * The wide shadow darkens everything around the frame, so that texts can be read in front of a
   * white wall.
   */
  frame: {
    borderRadius: S.md,
    boxShadow: '0px 0px 0px 2000px rgba(0, 0, 0, 0.5)',
    height: FRAME,
    width: FRAME,
  },
  corner: { borderColor: C.white, height: CORNER, position: 'absolute', width: CORNER },
  /** The box of the hint has no height, so that the frame stays in the middle of the page. */
  hintBox: { height: 0, paddingTop: S.xl, width: '80%' },
  hint: { ...T.body, color: C.white, textAlign: 'center' },
  bar: {
    alignItems: 'center',
    flexDirection: 'row',
    height: NAV_HEIGHT,
    left: 0,
    position: 'absolute',
    right: 0,
  },
  slot: { alignItems: 'center', height: NAV_HEIGHT, justifyContent: 'center', width: NAV_HEIGHT },
  title: { ...T.itemTitle, color: C.white, flex: 1, textAlign: 'center' },
  bottom: { bottom: 0, left: 0, position: 'absolute', right: 0 },
  picture: { alignItems: 'center', paddingTop: S.lg },
});
