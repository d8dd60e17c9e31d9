export { createAccountLifecycle } from './account-lifecycle';
export { createIdentityContext, identityContext } from './identity-context';
