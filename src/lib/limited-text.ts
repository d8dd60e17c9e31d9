import { CodedError } from './errors';

/**
 * The longest text that is read. No honest server sends that much at once, and a phone has enough
 * memory for it.
 */
const MOST_BYTES = 32 * 1024 * 1024;

/**
 * Reads the text of a response, and rejects if it is too long. An endless response would otherwise
 * crash the app.
 */
export async function limitedText(
  response: Pick<Response, 'body' | 'text'>,
  mostBytes = MOST_BYTES,
): Promise<string> {
  const reader = response.body?.getReader();
  if (!reader) return response.text();
  const decoder = new TextDecoder();
  let text = '';
  let length = 0;
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    length += piece.value.length;
    if (length > mostBytes) {
      reader.cancel().catch(() => {});
      throw new CodedError('ERR_ANSWER_TOO_LONG', `The answer has more than ${mostBytes} bytes`);
    }
    text += decoder.decode(piece.value, { stream: true });
  }
  return text + decoder.decode();
}
