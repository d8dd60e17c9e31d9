import {
  existingMessageIds,
  listPendingByPeer,
} from '@/services/relay/inbound/journal/pending-inbound-dao';
import { accountDbDidHex, dbWrite, getAccountDb } from '@/state/db/account-db';
import { createReceiptLedger } from './create-receipt-ledger';
import { createReceiptExclusionDao } from './receipt-exclusion-dao';

const dao = createReceiptExclusionDao({ dbWrite: (task) => dbWrite(task) });

export const { recordRejected, recordAccepted, exclusionsFor, receiptCacheFor, storeReceiptCache } =
  createReceiptLedger({
    open() {
      const [account, db] = [accountDbDidHex(), getAccountDb()];
      if (!account || !db) return null;
      return {
        account,
        store: {
          loadExclusionStates: (...args) => dao.loadExclusionStates(db, ...args),
          saveExclusionState: (...args) => dao.saveExclusionState(db, ...args),
          loadReceiptCache: (...args) => dao.loadReceiptCache(db, ...args),
          saveReceiptCache: (...args) => dao.saveReceiptCache(db, ...args),
          listPendingByPeer: (peer) => listPendingByPeer(db, peer),
          existingMessageIds: (messages) => existingMessageIds(db, messages),
        },
      };
    },
  });
