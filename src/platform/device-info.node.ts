export * from './device-info.web';
