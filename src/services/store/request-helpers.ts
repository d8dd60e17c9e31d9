// What a request to a server takes, in one place.
export * from './bytes';
export { type PaymentFlow, postProto, setServiceErrorObserver } from './post-proto';
