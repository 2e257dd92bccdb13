import { basename, join } from "node:path";
import { createLineLog, ensureFolder, errorCode, resolveInside } from "@riziro/storage/files";
import type { EveryField } from "@riziro/shared";
import type { ImageGenerationRecord } from "@riziro/shared/messages";
import * as z from "zod";

export const PICTURES_FOLDER = join(".context", "agent-output-images");
const LOG = join(".context", "image-generations.jsonl");
/** In a session's folder. They go with its conversation, and are no files of its agent. */
export const PICTURE_PLACES = [PICTURES_FOLDER, LOG];

const shortText = z.string().min(1).max(200);
const text = z.string().min(1).max(10_000);
const moment = z.number().positive();
const image = z.object({ localPath: text, relativePath: text, filename: text, mediaType: shortText });
/** What is optional and breaks its rule counts as absent. */
const record = z.object({
  version: z.literal(1),
  id: shortText,
  sessionId: shortText,
  toolCallId: shortText,
  prompt: text,
  size: shortText,
  quality: shortText,
  status: z.enum(["requesting", "saving", "succeeded", "failed"]),
  reference: z.object({
    kind: z.enum(["none", "paths", "last_generated"]),
    generationId: shortText.optional().catch(undefined),
    paths: z.array(text).optional().catch(undefined),
  }),
  image: image.optional().catch(undefined),
  revisedPrompt: text.optional().catch(undefined),
  mode: z.enum(["official", "byok"]).optional().catch(undefined),
  chargedCredits: z.literal(5).optional().catch(undefined),
  error: text.optional().catch(undefined),
  createdAt: moment,
  updatedAt: moment,
  completedAt: moment.optional().catch(undefined),
  retryOf: shortText.optional().catch(undefined),
} satisfies EveryField<ImageGenerationRecord>) satisfies z.ZodType<ImageGenerationRecord>;

/** One line for each change of a record. The log lies among the session's files, where agents write too. */
export function createPictureRecords(storageDirOf: (sessionId: string) => string) {
  /** Of this process; what an earlier one has left unfinished nobody finishes. */
  const underWay = new Set<string>();

  function parsed(line: string, sessionId: string): ImageGenerationRecord[] {
    let value: unknown;
    try {
      value = JSON.parse(line);
    } catch {
      console.warn("[图片生成记录] 忽略损坏的会话记录行");
      return [];
    }
    const { data } = record.safeParse(value);
    if (data?.sessionId !== sessionId || (data.status === "succeeded" && !data.image)) return [];
    if (data.mode !== "official") delete data.chargedCredits;
    // A session can have moved since, and its pictures with it.
    if (data.image)
      data.image.localPath = join(storageDirOf(sessionId), PICTURES_FOLDER, basename(data.image.localPath));
    return [data];
  }

  const records = {
    async list(sessionId: string): Promise<ImageGenerationRecord[]> {
      const latest = new Map<string, ImageGenerationRecord>();
      try {
        for await (const lines of createLineLog(resolveInside(storageDirOf(sessionId), LOG)).readAll()) {
          for (const state of lines.flatMap((line) => parsed(line, sessionId))) {
            if (state.updatedAt >= (latest.get(state.id)?.updatedAt ?? 0)) latest.set(state.id, state);
          }
        }
      } catch (error) {
        if (errorCode(error) !== "ENOENT") throw error;
      }
      const settled = (state: ImageGenerationRecord): ImageGenerationRecord =>
        state.completedAt === undefined && !underWay.has(state.id)
          ? {
              ...state,
              status: "failed",
              error: "Riziro 在图片完成之前退出了，服务可能已经计费",
              completedAt: state.updatedAt,
            }
          : state;
      return [...latest.values()]
        .map(settled)
        .sort((one, other) => one.createdAt - other.createdAt || one.id.localeCompare(other.id));
    },

    append(state: ImageGenerationRecord): void {
      const folder = storageDirOf(state.sessionId);
      ensureFolder(resolveInside(folder, ".context"));
      if (state.completedAt === undefined) underWay.add(state.id);
      else underWay.delete(state.id);
      createLineLog(resolveInside(folder, LOG)).append([JSON.stringify(state)]);
    },

    /** What was ordered until then, and whatever repeats it. The pictures go with the session's other files. */
    async passOn(from: string, to: string, until: number): Promise<void> {
      const passed = new Set<string | undefined>();
      for (const state of await records.list(from)) {
        if (state.createdAt > until && !passed.has(state.retryOf)) continue;
        passed.add(state.id);
        records.append({ ...state, sessionId: to });
      }
    },
  };
  return records;
}
