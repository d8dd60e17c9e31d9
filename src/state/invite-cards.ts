import type { Did } from '@/lib/did';
import type { MessageRowId } from '@/services/chat/chat-records';

// Which invitations to groups were used or called off. There are none yet.

export async function hydrateInviteCardUsed(_did: Did): Promise<void> {}

export async function markInviteCardUsed(_did: Did, _card: MessageRowId): Promise<void> {}

export async function markInviteCardRevoked(_did: Did, _card: MessageRowId): Promise<void> {}
