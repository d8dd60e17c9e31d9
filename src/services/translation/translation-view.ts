/** What the bubble of a translated message shows. */
export interface TranslationView {
  /** What was written; null when only the translation is shown. */
  top: string | null;
  bottom: string | null;
  /** Between the two. */
  divider: boolean;
  status: '翻译中…' | '翻译失败' | '';
  /** Such as "译自英语". */
  fromLabel: string;
  /** The phone itself failed to translate, which a language pack may change. */
  packLink?: boolean;
}
