import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { ZoomableImagePage } from '@/components/media/image-viewer';
import { ZoomWindow } from '@/platform/views/zoom-area';

interface Props {
  uri: string;
  onError: (message: string) => void;
}

/** Papers are sent as files to stay sharp, and can only be read when enlarged. */
export function ImageFilePreview({ uri, onError }: Props) {
  const [{ width, height }, setSize] = useState({ width: 0, height: 0 });
  const [zoomed, setZoomed] = useState(false);
  const page = { key: uri, uri, onError: () => onError('Image decoding failed') };
  return (
    <View onLayout={({ nativeEvent }) => setSize(nativeEvent.layout)} style={styles.area}>
      <ZoomWindow>
        {width > 0 && (
          <ZoomableImagePage {...{ page, width, height, zoomed }} active onZoomChange={setZoomed} />
        )}
      </ZoomWindow>
    </View>
  );
}

const styles = StyleSheet.create({ area: { flex: 1, overflow: 'hidden' } });
