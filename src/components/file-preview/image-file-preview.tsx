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

/**
 * Shows a picture that can be zoomed, because photographed documents are often sent as files and
 * can't be read otherwise.
 */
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

/**
 * Throws if the file has too many pixels or is a vector graphic, because drawing it could crash or
 * block the app.
 */
async function checkPixels(uri: string): Promise<void> {
  if (!isHarmlessPicture(await fileSystem.readAsync(uri))) throw new Error('Too many pixels');
}

const styles = StyleSheet.create({ area: { flex: 1, overflow: 'hidden' } });
