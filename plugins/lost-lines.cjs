// On Android, all requests to one server share a connection. If it silently breaks, in a lift or
// while the phone sleeps, all requests on it would wait for up to a quarter of an hour. Regular
// pings detect such a connection. WebSockets have their own checks. The HTTP client also gets no
// disk cache, because it would store pages behind links.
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
