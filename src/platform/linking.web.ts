import type * as Phones from './linking';

export const OPENS_APPS: typeof Phones.OPENS_APPS = false;

export const canOpenUrl: typeof Phones.canOpenUrl = async (url) => isWebAddress(url);

export const openUrl: typeof Phones.openUrl = async (url) => {
  const page = isWebAddress(url) ? window.open(url, '_blank') : null;
  if (!page) throw new Error(`Nothing opens ${url}`);
  page.opener = null;
};

const isWebAddress = (url: string) => /^https?:\/\//i.test(url);
