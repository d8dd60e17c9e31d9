export * from './audio-route.web';
