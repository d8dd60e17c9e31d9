export * from './app-info.web';
