import { useEffect, useEffectEvent, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { ZoomableImagePage } from '@/components/media/image-viewer';
import { messageOf } from '@/lib/errors';
import { isHarmlessPicture } from '@/lib/picture-size';
import { fileSystem } from '@/platform/storage/file-system';
import { ZoomWindow } from '@/platform/views/zoom-area';

interface Props {
  uri: string;
  onError: (message: string) => void;
}

/** Papers are sent as files to stay sharp, and can only be read when enlarged. */
export function ImageFilePreview({ uri, onError }: Props) {
  const [{ width, height }, setSize] = useState({ width: 0, height: 0 });
  const [zoomed, setZoomed] = useState(false);
  const [isChecked, setChecked] = useState(false);
  const fail = useEffectEvent(onError);
  useEffect(() => {
    let isOpen = true;
    checkPixels(uri).then(
      () => isOpen && setChecked(true),
      (error) => isOpen && fail(messageOf(error)),
    );
    return () => {
      isOpen = false;
    };
  }, [uri]);

  const page = { key: uri, uri, onError: () => onError('Image decoding failed') };
  return (
    <View onLayout={({ nativeEvent }) => setSize(nativeEvent.layout)} style={styles.area}>
      <ZoomWindow>
        {isChecked && width > 0 && (
          <ZoomableImagePage {...{ page, width, height, zoomed }} active onZoomChange={setZoomed} />
        )}
      </ZoomWindow>
    </View>
  );
}

/** Drawing more would end the app. */
async function checkPixels(uri: string): Promise<void> {
  if (!isHarmlessPicture(await fileSystem.readAsync(uri))) throw new Error('Too many pixels');
}

const styles = StyleSheet.create({ area: { flex: 1, overflow: 'hidden' } });
