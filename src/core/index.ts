export { AppCoreError } from './app-core-error';
export { createAppCore } from './create-app-core';
