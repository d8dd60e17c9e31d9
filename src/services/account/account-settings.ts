import { getAppSettings, putAppSettings } from './account-settings-requests';
import { createAccountSettings } from './create-account-settings';
import { loadRemarkPdk } from './remark-key';

export type { SettingsBlob, SettingsState } from './create-account-settings';

export const { readAccountSettings, updateAccountSettings } = createAccountSettings({
  getAppSettings,
  putAppSettings,
  loadRemarkPdk,
});
