/**
 * Calls and meetings, but for what hears them ring. Whoever needs a part of it late takes it from
 * here: the browser fetches it as one file, for what several such files shared would be loaded with
 * the first page.
 */
export * from '@/components/call/call-screens';
export * from './call-services';
