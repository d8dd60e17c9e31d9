/** The record of the last signed-in identity; it outlives a logout and makes the next login quick. */
export const AUTH_ID_KEY = 'auth.identity.v1';

/** True while somebody is signed in. Push reads both entries while the app sleeps. */
export const AUTH_SESSION_KEY = 'auth.session.v1';
