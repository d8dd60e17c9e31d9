import { APP_ENV, NETWORK_ENV, SCAN_BASE_URL } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { httpGetJson } from '@/services/http/json-client';
import { createPaymentPolling } from './payment-polling';
import { createScanClient } from './scan-client';

export {
  type PayOption,
  REGISTRATION_PAYMENT_WINDOW_SECONDS,
  registrationMinimumRaw,
  type ScanTransfer,
} from './payment-match';
export type { PaymentCancelFlag, PaymentWaitRequest } from './payment-polling';

export const { getPayOptions, getRecentTransfers } = createScanClient({
  // The address is a getter because `configureBuild` may change it.
  get baseUrl() {
    return SCAN_BASE_URL;
  },
  getJson: httpGetJson,
});

export const { waitForIncomingPayment } = createPaymentPolling({
  get environment() {
    return { appEnv: APP_ENV, networkEnv: NETWORK_ENV, scanBaseUrl: SCAN_BASE_URL };
  },
  getRecentTransfers,
  serverTimeNow,
});
