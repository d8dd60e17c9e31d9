import type * as Phones from './back-button';

export const onBackButton: typeof Phones.onBackButton = () => () => {};
