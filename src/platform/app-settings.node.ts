export * from './app-settings.web';
