import { type Ref, useImperativeHandle, useRef } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { WebView } from 'react-native-webview';

/**
 * "load": the page couldn't be loaded, or has navigated away. "http": it has navigated to an
 * address whose server refused the request. "process": the process that drew the page has ended.
 */
export type PageFailure = 'load' | 'http' | 'process';

export interface PageWebViewHandle {
  run(script: string): void;
  /** Stops loading. What is already loaded stays visible. */
  stop(): void;
}

export interface PageWebViewProps {
  ref?: Ref<PageWebViewHandle>;
  /** A page as a file or as text. To show another page, use another `key`. */
  page: { uri: string } | { text: string };
  /** Gets the texts that the page passes to `ReactNativeWebView.postMessage`. */
  onMessage(text: string): void;
  onFailure(failure: PageFailure, description: string): void;
  /**
   * The page's name for screen readers, used only in browsers. There, a page without a name can't
   * be focused, because it works in the background.
   */
  'aria-label'?: string;
  style?: StyleProp<ViewStyle>;
}

/**
 * Shows one of the app's own pages with content from strangers. The page can't access other pages,
 * files or windows.
 */
export function PageWebView({ ref, page, onMessage, onFailure, style }: PageWebViewProps) {
  const view = useRef<WebView>(null);
  useImperativeHandle(ref, () => ({
    run: (script) => view.current?.injectJavaScript(script),
    stop: () => view.current?.stopLoading(),
  }));
  const uri = 'uri' in page ? page.uri : undefined;
  // The view may only load its own page. `isOwn` recognises it by the end of its address, which
  // contains a random name, because iPhones have two paths for the same folder.
  const end = uri?.split('/').slice(-2).join('/');
  const isOwn = (url: string) =>
    url === 'about:blank' ||
    (end ? url.startsWith('file:') && url.endsWith(end) : url.startsWith('data:text/html'));
  return (
    <WebView
      ref={view}
      source={'uri' in page ? page : { html: page.text, baseUrl: 'about:blank' }}
      style={style}
      // The package opens every address that isn't listed here in the system's browser. So all are
      // listed, and `onShouldStartLoadWithRequest` refuses the unwanted ones.
      originWhitelist={['*']}
      onShouldStartLoadWithRequest={({ url }) => isOwn(url)}
      // Reports a failure if the view has left its page. On Android it can, if the app is too busy
      // to answer `onShouldStartLoadWithRequest` in time.
      onLoadStart={({ nativeEvent }) => {
        if (!isOwn(nativeEvent.url)) onFailure('load', 'The page has gone elsewhere');
      }}
      onMessage={({ nativeEvent }) => onMessage(nativeEvent.data)}
      onError={({ nativeEvent }) => onFailure('load', nativeEvent.description)}
      onHttpError={({ nativeEvent }) => onFailure('http', nativeEvent.description)}
      onRenderProcessGone={() => onFailure('process', 'The page has ended')}
      onContentProcessDidTerminate={() => onFailure('process', 'The page has ended')}
      allowFileAccess={uri !== undefined}
      allowingReadAccessToURL={uri}
      allowFileAccessFromFileURLs={false}
      allowUniversalAccessFromFileURLs={false}
      allowsLinkPreview={false}
      cacheEnabled={false}
      domStorageEnabled={false}
      mixedContentMode="never"
      setSupportMultipleWindows={false}
      // The system's larger text size would shift texts on pages that give each text a fixed
      // position.
      textZoom={100}
    />
  );
}
