import type { Did } from '@/lib/did';

// What keeps the groups on this device in step with the store. There are none yet.

export async function retryPendingGroupIndex(_did: Did): Promise<void> {}

export async function reconcilePrivacyMembership(): Promise<void> {}

export async function sweepDissolvedPrivacyGroups(): Promise<void> {}
