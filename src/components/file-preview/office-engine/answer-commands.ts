import type { OfficeCommand, OfficeReply } from '@/components/file-preview/office-preview-job';
import { fail, fromBase64 } from './common';
import { category, decrypt, inspect } from './engine';

const LIMIT_BYTES = 100 * 1024 * 1024;
const CHUNK_BYTES = 256 * 1024;

type Answer<Reply = OfficeReply> = Reply extends OfficeReply ? Omit<Reply, 'jobId' | 'seq'> : never;

/**
 * Answers the app's commands inside the engine: it receives a document in pieces, inspects and
 * unlocks it, and returns it in pieces.
 */
export function answerCommands(jobId: string, post: (reply: OfficeReply) => void) {
  let input: Uint8Array | undefined;
  let received = 0;
  let found: ReturnType<typeof inspect> | undefined;
  let output: Uint8Array | undefined;
  let given = 0;
  let lastSeq = 0;

  function answerTo(command: OfficeCommand): Answer {
    switch (command.op) {
      case 'init': {
        const { bytes } = command;
        expect(!input && Number.isSafeInteger(bytes) && bytes >= 8 && bytes <= LIMIT_BYTES);
        input = new Uint8Array(bytes);
        return { type: 'ack' };
      }
      case 'chunk': {
        const piece = fromBase64(command.base64);
        const room = (input?.length ?? 0) - received;
        expect(command.offset === received && piece.length > 0);
        expect(piece.length === Math.min(CHUNK_BYTES, room));
        input?.set(piece, received);
        received += piece.length;
        return { type: 'ack' };
      }
      case 'inspect':
        found = inspect(wholeInput());
        return { type: 'inspection', ...found };
      case 'decrypt': {
        if (!found?.encrypted || !command.password) return refuse();
        output = decrypt(wholeInput(), command.password);
        input = undefined;
        return { type: 'decrypted', bytes: output.length, format: found.format };
      }
      case 'output': {
        const { offset } = command;
        if (!output || offset !== given || given >= output.length) return refuse();
        const piece = output.subarray(given, given + CHUNK_BYTES);
        given += piece.length;
        return { type: 'output', offset, base64: toBase64(piece) };
      }
      default:
        return refuse();
    }
  }

  function wholeInput(): Uint8Array {
    if (!input || received < input.length) return refuse();
    return input;
  }

  return (command: OfficeCommand): void => {
    const { seq } = command;
    if (command.jobId !== jobId || !(seq > lastSeq)) return;
    lastSeq = seq;
    let answer: Answer;
    try {
      answer = answerTo(command);
    } catch (error) {
      answer = { type: 'error', code: category(error) };
    }
    post({ jobId, seq, ...answer });
  };
}

const refuse = (): never => fail('ERR_OFFICE_BRIDGE');

function expect(isSound: boolean): void {
  if (!isSound) refuse();
}

/**
 * The size of the pieces that are turned into base64. The bytes of one piece have to fit into the
 * arguments of one call. The size must be a multiple of three, so that the base64 pieces can be
 * joined.
 */
const PIECE_BYTES = 3 * 8192;

function toBase64(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += PIECE_BYTES)
    text += btoa(String.fromCharCode(...bytes.subarray(at, at + PIECE_BYTES)));
  return text;
}
