// This import registers the message services' ports, which must happen before their first use.
import './message-wiring';

export * from '@/diagnostics/sync-timing';
