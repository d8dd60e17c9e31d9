/**
 * The storage key of the identity that signed in last. The entry can still exist after it has
 * signed out, so check `AUTH_SESSION_KEY` too.
 */
export const AUTH_ID_KEY = 'auth.identity.v1';

/**
 * The storage key of a flag that is true while somebody is signed in. When a push arrives, the app
 * reads the flag and the identity from storage, because it may not have been running.
 */
export const AUTH_SESSION_KEY = 'auth.session.v1';
