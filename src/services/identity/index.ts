/** Where screens create, restore, protect, extend and end identities. */

export { generateSalt } from '@/services/crypto';
export { ServiceError } from '@/services/http/service-error';
export * from './registration/pending-registration';
export * from './service';
