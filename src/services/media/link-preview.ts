import type { LinkPreview } from '@/services/chat/link-preview';

/** Not available yet: links have no cards. */
export const fetchLinkPreview = async (_url: string): Promise<LinkPreview | null> => null;
