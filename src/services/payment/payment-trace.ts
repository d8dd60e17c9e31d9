// The app core must run before the first use, or the traces are lost.
import '@/core/app-core';

export { newPaymentFlowId, paymentError, paymentTrace } from '@/services/http/payment-trace';
