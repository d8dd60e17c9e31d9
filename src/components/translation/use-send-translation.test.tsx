import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { createDeferred, type Deferred } from '@/lib/deferred';
import { TranslationError } from '@/services/translation/translation-dispatcher';
import { useSendTranslation } from './use-send-translation';

async function setUp() {
  const answers: Deferred<{ translation: string; srcLang: string }>[] = [];
  const onTooLong = vi.fn();
  const translateDraft = vi.fn(() => {
    const answer = createDeferred<{ translation: string; srcLang: string }>();
    answers.push(answer);
    return answer.promise;
  });
  const hook = await renderHook(
    ({ text, off }: { text: string; off: boolean } = { text: 'Hallo', off: false }) =>
      useSendTranslation({ translateDraft, text, language: 'en', confirm: true, off, onTooLong }),
    { initialProps: { text: 'Hallo', off: false } },
  );
  const { act, result, rerender } = hook;
  return {
    answers,
    onTooLong,
    draft: () => result.current,
    act,
    write: (text: string, off = false) => rerender({ text, off }),
    async answer(index: number, translation: string) {
      await act(async () => answers[index]?.resolve({ translation, srcLang: 'de' }));
    },
  };
}

test('a draft waits for its translation, which the user may improve', async () => {
  const { draft, act, answers, answer, write } = await setUp();
  expect(draft()).toMatchObject({ sendLocked: true, ready: null });
  await act(() => {
    draft().translate();
    draft().translate();
  });
  expect(answers).toHaveLength(1);
  await answer(0, 'Helo');
  await act(() => draft().editTranslation('Hello'));
  const ready = { text: 'Hello', original: 'Hallo', from: 'de' };
  expect(draft()).toMatchObject({ sendLocked: false, ready });

  await write('Hallo', true);
  expect(draft()).toMatchObject({ state: null, sendLocked: false, ready: null });
  await write('Hallo');
  await act(() => draft().editTranslation(' '));
  expect(draft().sendLocked).toBe(true);
});

test('what was written during the translation is not lost', async () => {
  const { draft, act, answer, write } = await setUp();
  await act(() => void draft().translate());
  await write('Hallo, Ben');
  await answer(0, 'Hello');
  expect(draft()).toMatchObject({ state: { text: 'Hello' }, sendLocked: true, ready: null });
  await write('Hallo');
  expect(draft().sendLocked).toBe(false);
});

test('the translation of a draft that is gone comes to nothing', async () => {
  const { draft, act, answers, answer } = await setUp();
  await act(() => void draft().translate());
  await act(() => draft().reset());
  await act(() => void draft().translate());
  await answer(0, 'Old');
  expect(draft().state).toEqual({ kind: 'translating' });
  await answer(1, 'Hello');
  expect(draft().ready?.text).toBe('Hello');
  expect(answers).toHaveLength(2);
});

test('a text that only other services take is told', async () => {
  const { draft, act, answers, onTooLong } = await setUp();
  const code = 'ERR_TRANSLATE_TOO_LONG';
  await act(() => void draft().translate());
  await act(async () => answers[0]?.reject(new TranslationError('thirdparty', code, '')));
  expect(draft()).toMatchObject({ state: { kind: 'failed' }, sendLocked: true });
  expect(onTooLong).not.toHaveBeenCalled();
  await act(() => void draft().translate());
  await act(async () => answers[1]?.reject(new TranslationError('pralwen', code, '')));
  expect(onTooLong).toHaveBeenCalledOnce();
});
