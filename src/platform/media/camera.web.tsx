import { createElement, useEffect, useEffectEvent, useRef } from 'react';
import { View } from 'react-native';
import { messageOf } from '@/lib/errors';
import { chooseFiles } from '@/platform/storage/browser-files';
import { readQrCode } from './browser-qr';
import type * as Phones from './camera';

/** The time between two searches for a QR code in the camera's picture. */
const LOOK_MS = 150;

export const CameraView: typeof Phones.CameraView = ({ facing, onCode, onStart, style }) => {
  const video = useRef<HTMLVideoElement>(null);
  useLivePicture(video, facing, onStart);

  const tell = useEffectEvent((text: string) => onCode?.(text));
  const isReading = onCode !== undefined;
  useEffect(() => {
    if (!isReading) return;
    let timer: ReturnType<typeof setTimeout>;
    const reading = new AbortController();
    async function look() {
      const { current: picture } = video;
      const isLive = picture && picture.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA;
      const text = isLive ? await readQrCode(picture).catch(noCode) : null;
      if (reading.signal.aborted) return;
      if (text) tell(text);
      timer = setTimeout(look, LOOK_MS);
    }
    void look();
    return () => {
      reading.abort();
      clearTimeout(timer);
    };
  }, [isReading]);

  return (
    <View style={style}>
      {createElement('video', {
        ref: video,
        autoPlay: true,
        muted: true,
        playsInline: true,
        style: facing === 'front' ? MIRRORED : FILL,
      })}
    </View>
  );
};

const FILL = { height: '100%', objectFit: 'cover', width: '100%' } as const;
/** People expect to see themselves as in a mirror. */
const MIRRORED = { ...FILL, transform: 'scaleX(-1)' };

function useLivePicture(
  video: React.RefObject<HTMLVideoElement | null>,
  facing: Phones.CameraViewProps['facing'],
  onStart: Phones.CameraViewProps['onStart'],
): void {
  const tell = useEffectEvent((isRunning: boolean) => onStart?.(isRunning));
  useEffect(() => {
    let isShown = true;
    let stream: MediaStream | undefined;
    const stop = () => {
      for (const track of stream?.getTracks() ?? []) track.stop();
    };
    const facingMode = facing === 'back' ? 'environment' : 'user';
    // Browsers deliver 640 x 480 pixels if the page asks for nothing. The code for a second device has
    // so many squares that such a picture blurs them. More pixels would only keep slow phones busy.
    const wanted = { video: { facingMode, width: 1280, height: 720 } };
    navigator.mediaDevices
      .getUserMedia(wanted)
      .then((started) => {
        stream = started;
        if (!isShown || !video.current) return stop();
        video.current.srcObject = started;
        tell(true);
      })
      .catch((error) => {
        console.warn('[camera] not started:', messageOf(error));
        if (isShown) tell(false);
      });
    return () => {
      isShown = false;
      stop();
    };
  }, [facing, video]);
}

function noCode(error: unknown): null {
  console.warn('[camera] 二维码识别失败:', messageOf(error));
  return null;
}

export const canReadPictures: typeof Phones.canReadPictures = true;

export const readCodeFromPicture: typeof Phones.readCodeFromPicture = async () => {
  const [file] = await chooseFiles({ accept: 'image/*' });
  return file ? ((await readQrCode(file).catch(noCode)) ?? '') : null;
};
