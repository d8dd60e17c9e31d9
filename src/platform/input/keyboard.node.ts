export * from './keyboard.web';
