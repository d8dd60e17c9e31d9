export * from './call-services';
