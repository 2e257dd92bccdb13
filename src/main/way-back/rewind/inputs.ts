/** What callers send is read through these lists. */
import type { EveryField } from "@riziro/shared";
import type {
  RewindExecuteRequest,
  RewindRefineRequest,
  RewindRequest,
  RewindUndoRequest,
} from "@riziro/shared/messages";
import * as z from "zod";

/**
 * Only ASCII letters, digits, underscore and hyphen, 1 to 160 of them, so an id can hold no dot,
 * slash or space. The same text answers a wrong type and a wrong form.
 */
const id = (error: string) => z.string({ error }).regex(/^[\w-]{1,160}$/, { error });
const sessionId = id("无效 sessionId");
const planId = id("无效 planId");
/**
 * The dot matches no line break, so a target id with one is refused, as is an empty one.
 */
const targetId = z.string({ error: "回退目标缺少有效标识" }).regex(/^.{1,500}$/, { error: "回退目标缺少有效标识" });
const count = z.number({ error: "无效的会话修订号" });
const revision = z.object({ session: count, files: count, state: count }, { error: "无效的会话修订号" });

const target = z.discriminatedUnion(
  "kind",
  [
    z.object({ kind: z.literal("session-start") }),
    z.object({ kind: z.literal("message"), messageUuid: targetId }),
    z.object({ kind: z.enum(["before-turn", "after-turn"]), turnId: targetId }),
  ],
  { error: "无效回退目标" },
);

/**
 * Turns a schema into a function that answers the parsed value or throws a plain `Error` with the
 * text of the first issue alone. The general text given here serves where a schema has none of its
 * own: `excludedItemIds: "a"` ends in it, while a wrong `mode` keeps its own.
 */
function readerOf<Value>(schema: z.ZodType<Value>) {
  return (sent: unknown): Value => {
    const { data, error } = schema.safeParse(sent, { error: () => "无效的回退请求" });
    if (error) throw new Error(error.issues[0]!.message);
    return data;
  };
}

const itemIds = z.array(z.string());
const mode = z.enum(["conversation", "files", "both"], { error: "无效回退模式" });

export const readSessionId = readerOf(sessionId);
export const readPrepare = readerOf(
  z.object({
    sessionId,
    mode,
    target,
    expectedRevision: revision.optional(),
  } satisfies EveryField<RewindRequest>),
);
export const readRefine = readerOf(
  z.object({
    sessionId,
    previousPlanId: planId,
    excludedItemIds: itemIds,
    includedItemIds: itemIds.optional(),
  } satisfies EveryField<RewindRefineRequest>),
);
export const readExecute = readerOf(
  z.object({ sessionId, planId, expectedRevision: revision } satisfies EveryField<RewindExecuteRequest>),
);
export const readUndo = readerOf(
  z.object({
    sessionId,
    recoveryId: id("无效 recoveryId"),
    expectedRevision: revision,
  } satisfies EveryField<RewindUndoRequest>),
);
