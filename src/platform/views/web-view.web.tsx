import { useEffect, useImperativeHandle, useRef } from 'react';
import { View } from 'react-native';
import { messageOf } from '@/lib/errors';
import { useLasting } from '@/lib/use-lasting';
import { fileBlob } from '@/platform/storage/file-system.web';
import { openPageFrame } from './page-frame.web';
import type * as Phones from './web-view';

export const PageWebView: typeof Phones.PageWebView = ({
  ref,
  page,
  onMessage,
  onFailure,
  'aria-label': label,
  style,
}) => {
  const place = useRef<View>(null);
  const frame = useRef<ReturnType<typeof openPageFrame>>(null);
  const lasting = useLasting({ onMessage, onFailure });
  useImperativeHandle(ref, () => ({
    run: (script) => frame.current?.run(script),
    // Nothing to stop: the page is loaded at once and as a whole.
    stop: () => {},
  }));

  const uri = 'uri' in page ? page.uri : undefined;
  const text = 'text' in page ? page.text : undefined;
  useEffect(() => {
    try {
      const content = uri ? fileBlob(uri) : new Blob([text ?? '']);
      // In the browser, a view's ref is its HTML element.
      frame.current = openPageFrame(place.current as unknown as HTMLElement, content, {
        label,
        handlers: lasting,
      });
    } catch (error) {
      lasting.onFailure('load', messageOf(error));
    }
    return () => {
      frame.current?.close();
      frame.current = null;
    };
  }, [uri, text, label, lasting]);

  return <View ref={place} style={[{ flex: 1 }, style]} />;
};
