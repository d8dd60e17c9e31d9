import { useEffect, useSyncExternalStore } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import type { Did } from '@/lib/did';
import { CallColors } from '@/theme/call-design';
import { type CallVideoPresentation, callVideo, findCamera } from './call-video-presentation';

interface Props {
  /** Whose camera. Without a DID it is that of this device. */
  identity?: Did;
  objectFit?: 'cover' | 'contain';
  mirror?: boolean;
  /** An overlay covers what is drawn as "main". */
  layer?: 'main' | 'overlay';
  clipToContainer?: boolean;
  enabled?: boolean;
  style?: StyleProp<ViewStyle>;
}

/** Draws a camera as soon as there is a picture, and until then a plain field. */
export function CallVideoView({ enabled = true, ...props }: Props) {
  const presentation = useSyncExternalStore(callVideo.subscribe, callVideo.peek);
  useEffect(() => void callVideo.load(), []);

  return enabled && presentation ? (
    <Camera presentation={presentation} {...props} />
  ) : (
    <View style={[styles.empty, props.style]} />
  );
}

function Camera(props: Omit<Props, 'enabled'> & { presentation: CallVideoPresentation }) {
  const { presentation, identity, objectFit = 'cover', mirror, layer, clipToContainer } = props;
  const { SfuVideoView, client } = presentation;
  const camera = useSyncExternalStore(client.onParticipantChange, () =>
    findCamera(client.raw, identity),
  );

  const state = typeof camera === 'string' ? `暂无轨:${camera}` : '已取到轨,开始渲染';
  useEffect(() => logOnce(`[call-video] ${identity || '本地'} ${state}`), [identity, state]);

  if (typeof camera === 'string') return <View style={[styles.empty, props.style]} />;
  return (
    <SfuVideoView
      track={camera}
      fit={objectFit}
      layer={layer === 'overlay' ? 1 : 0}
      clipToContainer={clipToContainer}
      mirror={mirror}
      style={props.style}
    />
  );
}

const logged = new Set<string>();

function logOnce(line: string): void {
  if (logged.has(line)) return;
  logged.add(line);
  console.log(line);
}

const styles = StyleSheet.create({ empty: { backgroundColor: CallColors.bar } });
