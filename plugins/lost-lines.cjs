// Makes Android's HTTP client send regular pings, which detect a connection that has silently
// broken, in a lift or while the phone sleeps. All requests to a server share one connection, and
// would otherwise wait on it for up to a quarter of an hour. WebSockets have their own checks. This
// client also has no disk cache, which would store the pages behind links.
const { CodeGenerator, withMainApplication } = require('expo/config-plugins');

const newSrc = `
    com.facebook.react.modules.network.OkHttpClientProvider.setOkHttpClientFactory {
      com.facebook.react.modules.network.OkHttpClientProvider.createClientBuilder()
        .pingInterval(30, java.util.concurrent.TimeUnit.SECONDS)
        .build()
    }
    com.facebook.react.modules.websocket.WebSocketModule.setCustomClientBuilder {
      it.pingInterval(0, java.util.concurrent.TimeUnit.SECONDS)
    }
`;

module.exports = (config) =>
  withMainApplication(config, (file) => {
    const src = file.modResults.contents;
    const place = {
      tag: 'lost-lines',
      anchor: /loadReactNative\(this\)/,
      offset: 1,
      comment: '//',
    };
    file.modResults.contents = CodeGenerator.mergeContents({ src, newSrc, ...place }).contents;
    return file;
  });
