/*
 * Answers the page's three requests for a session that goes on from another: a fork, a successor
 * and a handoff. Input arrives as unknown and must pass a schema before any of the parts is
 * called. Session records are normalized on the way back.
 */
import type { PageMessages } from "@riziro/desktop";
import { readThrough, type EveryField } from "@riziro/shared";
import type { AgentForkRequest } from "@riziro/shared/messages";
import { normalizeAgentSessionRecord as forPage } from "@riziro/shared/sessions";
import * as z from "zod";
import type { StoredAgentSession } from "../../workplace/sessions";
import type { createForking } from "./fork";
import type { createHandoff } from "./handoff";

interface HandlerParts extends ReturnType<typeof createForking> {
  createHandoffSession: ReturnType<typeof createHandoff>;
  createSuccessorSession(sessionId: string): Promise<StoredAgentSession>;
}

const LONGEST_LABEL = 120;

const text = z.string().trim();
/**
 * Null, an empty string and mere spaces all become undefined, so later code has a single form of
 * "not given" to test for.
 */
const optionalText = text.nullish().transform((given) => given || undefined);
const ofSession = z.object({ sessionId: text.min(1) });
/**
 * Cutting a label at 120 code units can split a surrogate pair, and toWellFormed replaces the half
 * that is left over.
 */
const forkRequest = ofSession.extend({
  upToMessageUuid: optionalText,
  modelId: optionalText,
  explorationSourceLabel: optionalText.transform((label) => label?.slice(0, LONGEST_LABEL).toWellFormed()),
} satisfies EveryField<AgentForkRequest, "sessionId">);

const checked = <Value>(schema: z.ZodType<Value>, given: unknown): Value => readThrough(schema, given, "请求格式无效");

export function registerForkHandlers(messages: PageMessages, parts: HandlerParts): void {
  messages.handle("agent:fork-session", async (_, input) =>
    forPage(await parts.forkAgentSession(checked(forkRequest, input))),
  );
  messages.handle("agent:create-successor-session", async (_, sessionId) =>
    forPage(await parts.createSuccessorSession(checked(text.min(1), sessionId))),
  );
  // A handoff that was called off is null and reaches the page as null.
  messages.handle("agent:create-handoff-session", async (_, input) => {
    const handoff = await parts.createHandoffSession(checked(ofSession, input).sessionId);
    return handoff && { ...handoff, session: forPage(handoff.session) };
  });
}
