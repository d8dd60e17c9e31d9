// The PDF library needs these functions, which iPhones have since iOS 17.4 and Chromium since 119.
import { createDeferred } from '@/lib/deferred';

Promise.withResolvers ??= createDeferred;
ArrayBuffer.prototype.transferToFixedLength ??= function shorten(length) {
  return this.slice(0, length);
};
