// On Android, requests to one server share a line. One that went dead without a word, in a lift or while
// the phone slept, would swallow all of them for up to a quarter of an hour: only a line that is asked
// for signs of life is given up. Sockets have their own ways to notice. Nor does this client keep on
// disk what it reads, such as the pages behind links.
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
