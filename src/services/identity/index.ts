/** The functions with which screens create, restore, protect and revoke identities. */

export { generateSalt } from '@/services/crypto';
export { ServiceError } from '@/services/http/service-error';
export * from './registration/pending-registration';
export * from './service';
