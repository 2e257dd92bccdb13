/*
 * Turns the file of a session's notes back into checked lines. Each line of the file is JSON by
 * itself and must fit one of the five shapes below, or it is dropped while its neighbours stay, in
 * file order. The rewriting function reads in the same way, so a damaged line is gone for good
 * once it has run.
 */
import { readFileSync } from "node:fs";
import { createLineLog, errorCode } from "@riziro/storage/files";
import { parseJson } from "@riziro/shared";
import * as z from "zod";
import type { NotesLine } from "./notes";

const text = z.string();
const texts = z.array(text);
const values = z.record(text, z.unknown());

const news = z.object({
  id: text,
  text,
  frame: z.union([z.tuple([text]), z.tuple([text, text])]).optional(),
  subject: text.optional(),
  about: z.object({ callId: text.optional(), runId: text.optional() }).optional(),
  ofRewind: text.optional(),
});

const notesLine: z.ZodType<NotesLine> = z.discriminatedUnion("type", [
  z.object({ type: z.literal("turn"), promptId: text, values }),
  z.object({ type: z.literal("choice"), kind: text, value: z.unknown() }),
  z.object({
    type: z.literal("rewind"),
    id: text,
    turns: z.object({ promptIds: texts, runIds: texts, callIds: texts }),
    ofConversation: z.boolean(),
    ofFiles: z.boolean(),
    found: values,
  }),
  z.object({ type: z.literal("undo"), id: text, isFilesOnly: z.boolean() }),
  z.object({ type: z.literal("news"), promptId: text.optional(), news: z.array(news) }),
]);

/** A line that is damaged costs what it has noted, and no other. */
export function readNotes(path: string): NotesLine[] {
  try {
    const lines = readFileSync(path, "utf8").split("\n");
    // An empty line, such as the one after the last line break, and one that fails the schema both
    // become `[]`, which `flatMap` drops.
    return lines.flatMap((line) => (line && notesLine.safeParse(parseJson(line)).data) || []);
  } catch (error) {
    // A session that has noted nothing has no file. Other errors must reach the caller, or notes
    // that exist would pass for none.
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}

/** Of another computer's notes only those of what is taken back: the others could give an agent here rights, or orders. */
export async function keepTakenBack(path: string): Promise<void> {
  const kept = readNotes(path).flatMap((line) => {
    // Emptied, not left out: the schema requires `found`, and without it the rewind would be
    // dropped at the next reading.
    if (line.type === "rewind") return { ...line, found: {} };
    return line.type === "undo" ? line : [];
  });
  await createLineLog(path).replace(kept.map((line) => JSON.stringify(line)));
}
