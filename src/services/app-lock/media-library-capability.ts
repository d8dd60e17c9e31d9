import { canReselectMedia } from '@/platform/media/media-library';

/** Whether users can change which of their photos the app may see. */
export const supportsMediaLibraryReselection = (): boolean => canReselectMedia;
