import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { encodePrivacyLeave } from '@/services/groups/privacy/privacy-leave';
import { encodeSyncNotice } from '@/services/relay/account-sync';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { SendOptions, SendPlaintext } from '@/services/relay/plaintext-sender';
import type { AccountSyncScope } from '@/services/wire/gen/common-v1-message';
import { MSG_TYPE } from '@/services/wire/message-types';

interface OwnDeviceNoticesPorts {
  account: Pick<RunningAccount, 'session'>;
  sendPlaintext: SendPlaintext;
}

/** Tells the user's other devices what has changed on this one. */
export function createOwnDeviceNotices({ account, sendPlaintext }: OwnDeviceNoticesPorts) {
  /**
   * Sends a notice to the user's other devices. `owner` is the identity whose data changed. Another
   * one may have signed in meanwhile, and must not send the notice.
   */
  async function tell(owner: Did, notice: Uint8Array, options: SendOptions): Promise<void> {
    const own = account.session();
    if (!own || bodyOf(own.did) !== bodyOf(owner)) {
      throw new CodedError('ERR_ACCOUNT_SYNC_OWNER');
    }
    await sendPlaintext(own.did, notice, options);
  }

  return {
    sendAccountSyncNotice: (
      owner: Did,
      scope: AccountSyncScope,
      beforePublish?: () => Promise<void>,
    ): Promise<void> =>
      tell(owner, encodeSyncNotice(scope), { messageType: MSG_TYPE.ACCOUNT_SYNC, beforePublish }),

    /** An async function, so that an invalid id rejects the promise like any other failure. */
    sendPrivacyLeave: async (owner: Did, groupId: string, admissionId: string): Promise<void> =>
      tell(owner, encodePrivacyLeave(groupId, admissionId), { messageType: MSG_TYPE.SYSTEM }),
  };
}
