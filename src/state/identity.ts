export { AUTH_ID_KEY, AUTH_SESSION_KEY, createAccountLifecycle } from './account-lifecycle';
export { createIdentityContext, identityContext } from './identity-context';
