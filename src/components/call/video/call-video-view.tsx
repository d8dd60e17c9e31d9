import { useEffect, useSyncExternalStore } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import type { Did } from '@/lib/did';
import { SfuVideoView } from '@/platform/calls/sfu-video-view';
import { liveKitClient } from '@/services/call-media/media-client';
import { findCamera } from './find-camera';

interface Props {
  /** The person whose camera is shown. Without it, this device's own camera is shown. */
  identity?: Did;
  objectFit?: 'cover' | 'contain';
  mirror?: boolean;
  /** An "overlay" is drawn on top of a "main" video. */
  layer?: 'main' | 'overlay';
  clipToContainer?: boolean;
  enabled?: boolean;
  style?: StyleProp<ViewStyle>;
}

/**
 * Shows a camera's video. The view is transparent until the video arrives, so what lies behind it
 * stays visible.
 */
export function CallVideoView(props: Props) {
  const { identity, objectFit = 'cover', layer = 'main', enabled = true, style } = props;
  const camera = useSyncExternalStore(liveKitClient.onParticipantChange, () =>
    enabled ? findCamera(liveKitClient.raw, identity) : 'disabled(本端已关摄像头)',
  );

  const missing = typeof camera === 'string' && camera;
  useEffect(() => {
    logOnce(
      missing
        ? `[call-video] 暂无轨(${identity || '本地'}):${missing}`
        : `[call-video] 已取到轨(${identity || '本地'}),开始渲染`,
    );
  }, [identity, missing]);

  if (typeof camera === 'string') return <View style={style} />;
  return (
    <SfuVideoView
      track={camera}
      fit={objectFit}
      layer={layer === 'overlay' ? 1 : 0}
      clipToContainer={props.clipToContainer}
      mirror={props.mirror}
      style={style}
    />
  );
}

const logged = new Set<string>();

function logOnce(line: string): void {
  if (logged.has(line)) return;
  logged.add(line);
  console.log(line);
}
