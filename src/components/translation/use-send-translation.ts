import { useRef, useState } from 'react';
import { pushLog } from '@/diagnostics/push-diag-log';
import type { LanguageCode } from '@/services/translation/language-names';
import { isDefaultTranslationTooLong } from '@/services/translation/translation-too-long';
import type { MessageTranslation } from './use-message-translation';

/** How far the translation of a draft is. */
export type SendTranslationState =
  | { kind: 'translating' | 'failed' }
  | { kind: 'ready'; text: string; original: string; from: LanguageCode };

interface Options extends Pick<MessageTranslation, 'translateDraft'> {
  /** The draft. */
  text: string;
  /** Undefined until the preferences are loaded. */
  language: LanguageCode | undefined;
  /** The user sees the translation before it goes out, so sending waits for it. */
  confirm: boolean;
  /** What is being written goes out as it is. */
  off: boolean;
  onTooLong: () => void;
}

/** Translates a draft for the user to look at. Only what was made from its present text goes out. */
export function useSendTranslation({ translateDraft, text, language, ...options }: Options) {
  const [state, setState] = useState<SendTranslationState | null>(null);
  /** What is under way. A second press may come before the next drawing. */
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
      // Else the draft is gone.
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
    /** What goes out in place of the draft. */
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
