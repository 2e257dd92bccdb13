import { isUtf8 } from "node:buffer";
import { readFile } from "node:fs/promises";
import { decodeText, encodeAsBefore, isLegible } from "@riziro/desktop/text-encoding";
import { notLegible, overwriteFile } from "../shell";
import { changesBetween, LONGEST_COMPARED_BYTES } from "./changes-between";
import { applyEdits, type ExactEdit } from "./exact-edits";

/** Tells what has changed. The file keeps its encoding; one that nobody can decode as a whole is left as it is. */
export async function editTextFile(path: string, edits: readonly ExactEdit[], signal?: AbortSignal) {
  const bytes = await readFile(path);
  if (!isLegible(bytes)) throw new Error(notLegible(path));
  const before = textIn(bytes);
  const after = applyEdits(before, edits);
  signal?.throwIfAborted();
  await overwriteFile(path, await encodeAsBefore(bytes, after));
  return { filePath: path, structuredPatch: changesBetween(before, after) };
}

/** Valid UTF-8 may hold the sign that stands for what could not be decoded. */
export const textIn = (bytes: Buffer): string => (isUtf8(bytes) ? bytes.toString() : (decodeText(bytes)?.text ?? ""));

/** A text that takes the place of a whole file: models write "\n" also where the file's programs want "\r\n". */
export function withBreaksOf(before: Buffer, text: string): string {
  const beginning = textIn(before.subarray(0, LONGEST_COMPARED_BYTES));
  const hasOnlyLong = beginning.includes("\r\n") && !/(?<!\r)\n/.test(beginning);
  // A script of a Unix shell does not run with them.
  return hasOnlyLong && !/^#!|\r\n/.test(text) ? text.replaceAll("\n", "\r\n") : text;
}
