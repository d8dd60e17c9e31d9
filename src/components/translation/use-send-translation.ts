import { useRef, useState } from 'react';
import { pushLog } from '@/diagnostics/push-diag-log';
import type { LanguageCode } from '@/services/translation/language-names';
import { isDefaultTranslationTooLong } from '@/services/translation/translation-too-long';
import type { MessageTranslation } from './use-message-translation';

/** State of a draft's translation. */
export type SendTranslationState =
  | { kind: 'translating' | 'failed' }
  | { kind: 'ready'; text: string; original: string; from: LanguageCode };

interface Options extends Pick<MessageTranslation, 'translateDraft'> {
  /** The draft that is being written. */
  text: string;
  /** The language into which drafts are translated. Undefined until the preferences are loaded. */
  language: LanguageCode | undefined;
  /**
   * Whether the user wants to see each translation before it is sent. An untranslated draft can't
   * be sent then.
   */
  confirm: boolean;
  /**
   * True while the user edits a message, replies or records, because such messages aren't
   * translated.
   */
  off: boolean;
  onTooLong: () => void;
}

/**
 * Translates a draft and shows the result before it is sent. A translation is only used if the
 * draft hasn't changed since.
 */
export function useSendTranslation({ translateDraft, text, language, ...options }: Options) {
  const [state, setState] = useState<SendTranslationState | null>(null);
  /**
   * The running translation. It is a ref because a second press can come before the next render.
   */
  const running = useRef<object>(null);
  const isOn = options.confirm && !options.off && text.trim() !== '';
  const ready = isOn && state?.kind === 'ready' && state.original === text ? state : null;

  async function translate(): Promise<void> {
    if (!text.trim()) return;
    if (!language) {
      const message = 'send-translate skipped: target language not ready';
      pushLog('translate', 'warn', message, { cat: 'config' });
      setState({ kind: 'failed' });
      return;
    }
    if (running.current) {
      pushLog('translate', 'info', 'send-translate skipped: previous run still in flight');
      return;
    }
    const run = {};
    running.current = run;
    const end = (next: SendTranslationState): void => {
      // The draft was sent or deleted meanwhile.
      if (running.current !== run) return;
      running.current = null;
      setState(next);
    };
    setState({ kind: 'translating' });
    try {
      const { translation, srcLang } = await translateDraft(text, language);
      end({ kind: 'ready', text: translation, original: text, from: srcLang });
    } catch (error) {
      end({ kind: 'failed' });
      if (isDefaultTranslationTooLong(error)) options.onTooLong();
    }
  }

  return {
    state: isOn ? state : null,
    isOffered: isOn,
    sendLocked: isOn && !ready?.text.trim(),
    /** The translation that is sent instead of the draft. */
    ready,
    translate,

    editTranslation: (edited: string): void =>
      setState((current) => (current?.kind === 'ready' ? { ...current, text: edited } : current)),

    reset(): void {
      running.current = null;
      setState(null);
    },
  };
}
