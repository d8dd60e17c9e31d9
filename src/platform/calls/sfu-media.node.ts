export * from './sfu-media.web';
