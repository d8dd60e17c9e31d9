/** A translator that works without any server. It names languages by the codes of its models. */
export interface OnDeviceTranslator {
  /** The models that are there. */
  downloadedLanguages(): Promise<string[]>;
  translate(text: string, source: string, target: string): Promise<string>;
  /** Resolves when the model is there, though on some phones much later. */
  downloadLanguage(language: string): Promise<void>;
}

/**
 * Null: neither browsers nor any maintained package for phones lets an app list, fetch and use
 * language packs. Whoever finds one has only to give it here.
 */
export const loadOnDeviceTranslator = async (): Promise<OnDeviceTranslator | null> => null;
