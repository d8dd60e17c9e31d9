import { type Ref, useImperativeHandle, useRef } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { WebView } from 'react-native-webview';

/** It couldn't be loaded, the server refused it, or the process that drew it has ended. */
export type PageFailure = 'load' | 'http' | 'process';

export interface PageWebViewHandle {
  /** Runs a script in the page. */
  run(script: string): void;
  /** Ends the loading. What is there stays. */
  stop(): void;
}

export interface PageWebViewProps {
  ref?: Ref<PageWebViewHandle>;
  /** A page that has a file of its own, or its text. Another page needs another `key`. */
  page: { uri: string } | { text: string };
  /** What the page gives to `ReactNativeWebView.postMessage`. */
  onMessage(text: string): void;
  onFailure(failure: PageFailure, description: string): void;
  /** What a screen reader calls it. A page without a name only works, and nobody gets there. */
  'aria-label'?: string;
  style?: StyleProp<ViewStyle>;
}

/** Shows a page of our own around what a stranger sent: it reaches no other page, file or window. */
export function PageWebView({ ref, page, onMessage, onFailure, style }: PageWebViewProps) {
  const view = useRef<WebView>(null);
  useImperativeHandle(ref, () => ({
    run: (script) => view.current?.injectJavaScript(script),
    stop: () => view.current?.stopLoading(),
  }));
  const uri = 'uri' in page ? page.uri : undefined;
  // iPhones name the same folder in two ways, so of a file only the end counts, which is random.
  const end = uri?.split('/').slice(-2).join('/');
  const isOwn = (url: string) =>
    url === 'about:blank' ||
    (end ? url.startsWith('file:') && url.endsWith(end) : url.startsWith('data:text/html'));
  return (
    <WebView
      ref={view}
      source={'uri' in page ? page : { html: page.text, baseUrl: 'about:blank' }}
      style={style}
      // The package hands any other address to the system's browser, unless every one is listed.
      originWhitelist={['*']}
      onShouldStartLoadWithRequest={({ url }) => isOwn(url)}
      // Android goes ahead when the app is too busy to answer in time.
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
      // Texts that the system enlarges would leave their places on a drawn page.
      textZoom={100}
    />
  );
}
