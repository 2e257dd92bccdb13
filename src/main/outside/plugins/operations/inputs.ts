/** What several operations take. A refusal in our own words is the author's to read as it stands. */
import { AGENT_RUNTIME_IDS } from "@riziro/shared/sessions";
import * as z from "zod";
import { isRequestId } from "./envelope";

export const requestId = z.string().refine(isRequestId);
/** Of a workspace, a session, a preset, a channel, a model or a provider. */
export const id = z.string().min(1).max(200);

/** The page gets these as they stand. Of other wrong arguments it learns which they are. */
const words = {
  revision: "expectedRevision 必须是非负整数",
  mode: "write mode 非法",
  runtime: "runtime 非法",
  references: "capability references 必须是有限数组",
  kind: "capability kind 非法",
};
export const isInOurWords = (message: string): boolean => Object.values(words).includes(message);

const revision = z.int(words.revision).min(0, words.revision);
export const writeMode = z.enum(["create", "replace"], words.mode);
export const runtime = z.enum(AGENT_RUNTIME_IDS, words.runtime);
export const references = z
  .array(
    z.object({
      kind: z.enum(["preset", "skill", "tool", "service"], words.kind),
      id,
      version: z.int().min(0).optional(),
    }),
    words.references,
  )
  .max(100, words.references);
/** Stands in everything that changes something. */
export const change = { expectedRevision: revision, confirmationId: requestId };
