import type * as Phones from './firebase-messaging';

export const hasPushService: typeof Phones.hasPushService = false;

export const loadFirebaseMessaging: typeof Phones.loadFirebaseMessaging = async () => null;
