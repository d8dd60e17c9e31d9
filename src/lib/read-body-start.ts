/** Reads at most the given number of bytes of a response. The rest isn't downloaded. */
export async function readBodyStart(
  { body }: Pick<Response, 'body'>,
  most: number,
): Promise<Uint8Array> {
  const start = new Uint8Array(most);
  const reader = body?.getReader();
  let length = 0;
  while (reader && length < most) {
    const { done, value } = await reader.read();
    if (done) break;
    const piece = value.subarray(0, most - length);
    start.set(piece, length);
    length += piece.length;
  }
  await reader?.cancel();
  return start.slice(0, length);
}
