// This import starts the app core. Without it the log lines would be lost.
import '@/core/app-core';

export { newPaymentFlowId, paymentError, paymentTrace } from '@/services/http/payment-trace';
