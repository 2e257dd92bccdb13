import type { HttpAnswer } from "./http-client";

/** All bytes of an answer. It rejects with `tooMuch` as soon as there are more than `mostBytes`, and reads no further. */
export async function readWhole(
  { body }: Pick<HttpAnswer, "body">,
  mostBytes: number,
  tooMuch: string,
): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body) {
    size += piece.length;
    if (size > mostBytes) throw new Error(tooMuch);
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}
