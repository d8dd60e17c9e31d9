import type { TranslateServiceKind } from './create-translate-preferences';

export const TRANSLATE_SERVICE_LABEL: Record<TranslateServiceKind, string> = {
  pralwen: 'Kelbo 翻译',
  thirdparty: '第三方翻译',
  offline: '离线翻译',
};
