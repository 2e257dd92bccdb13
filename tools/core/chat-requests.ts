/** What a Core keeps of the questions that it has taken on, so that a desktop that lost the answer can ask about them. */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import type { MemoryPage } from "@riziro/desktop/memory";
import type { ChatRequestReceipt, ChatSendRequest, CoreChatRequestStatus } from "@riziro/shared/messages";

/** Of a question that was certainly not taken on. */
export const REFUSES_CHAT = "INVALID_CHAT_REQUEST";
/**
 * Adds the code to the error itself, so its message and stack are kept for the caller.
 */
const refusal = (error: unknown) => Object.assign(error as Error, { code: REFUSES_CHAT });

type Request = Pick<ChatSendRequest, "conversationId" | "runId">;
/**
 * What is stored per run. The three omitted fields are worked out when somebody asks.
 */
type Known = Omit<CoreChatRequestStatus, "version" | "found" | "live">;

export type ChatRequests = ReturnType<typeof createChatRequests>;

export function createChatRequests(page: MemoryPage, path: string, begin: (request: Request) => () => void) {
  // Keyed by runId and stored as a list of pairs, the form in which Map takes its entries back.
  // Without a file it starts empty.
  const known = new Map<string, Known>(
    existsSync(path) ? (JSON.parse(readFileSync(path, "utf8")) as [string, Known][]) : [],
  );
  // An answer that was pending when the Core ended cannot still be coming. The change reaches the
  // file with the next write.
  for (const request of known.values()) if (request.state === "pending") request.state = "interrupted";

  // Merges changes into what is known of a run; a new run starts as pending. The whole file is
  // rewritten each time, so it matches the map after every note.
  function note({ conversationId, runId }: Request, changes: Partial<Known>): void {
    const before = known.get(runId) ?? { conversationId, runId, state: "pending" as const, userMessageSaved: false };
    known.set(runId, { ...before, ...changes });
    writeFileSync(path, JSON.stringify([...known]));
  }
  async function end(run: Request, state: Known["state"]): Promise<void> {
    // The page also reports runs that were never noted here; they are left out.
    if (!known.has(run.runId)) return;
    const { messages } = await page.call("chat:get-recent-messages", run.conversationId, 1);
    const reply = messages.findLast(({ role }) => role === "assistant");
    // A reply marked as stopped overrides both completed and failed. If the latest message is not
    // from the assistant, there is no messageId to add.
    note(run, { state: reply?.stopped ? "stopped" : state, ...(reply && { messageId: reply.id }) });
  }
  page.on("chat:stream:complete", (run) => void end(run, "completed"));
  page.on("chat:stream:error", (run) => void end(run, "failed"));

  /** An edit becomes a branch beside the old wording, unless somebody has written on since the person looked. */
  async function send({ fork, ...request }: ChatSendRequest): Promise<void> {
    const { conversationId: id, userMessage: content, attachments } = request;
    if (!fork) return void (await page.call("chat:send-message", request));
    const branch = await page.call("chat:get-branch", id);
    // An empty branch gives null, which matches a person who saw no messages. With a last message
    // "m5" and an expected "m4", the edit is refused before anything is forked.
    if ((branch.at(-1)?.id ?? null) !== fork.expectedActiveTailId) throw new Error("Chat分支已变化");
    const edit = { role: "user" as const, content, ...(attachments && { attachments }) };
    const question = await page.call("chat:fork-branch-at", id, fork.anchorMessageId, edit);
    // Announces the new question before the answer is asked for, and the call below names it by id
    // as the pending user message.
    page.deliver("chat:stream:user", [{ conversationId: id, message: question }]);
    await page.call("chat:send-message", { ...request, pendingUserMessageId: question.id });
  }

  const operations = {
    async "chat:submit-request"(request: ChatSendRequest): Promise<ChatRequestReceipt> {
      const { conversationId, runId } = request;
      // Makes repeating a submission harmless once its run is noted: the same receipt comes back
      // and nothing is sent again.
      if (!known.has(runId)) {
        const takeBack = begin(request);
        // On failure the effect of begin is undone and the run is not noted, so the same runId can
        // be submitted again. The code tells the desktop that the question was not taken on.
        await send(request).catch((error: unknown) => {
          takeBack();
          throw refusal(error);
        });
        // Looked up again because the map can change during the wait; an entry made meanwhile is
        // kept as it is.
        if (!known.has(runId)) note(request, { userMessageSaved: true });
      }
      return { version: 1, accepted: true, conversationId, runId };
    },
    "chat:request-status"({ conversationId, runId }: Request): CoreChatRequestStatus {
      const request = known.get(runId);
      // An unknown run is reported as pending too, so found has to be read with it: the result is
      // then "pending", found false and live false.
      const state = request?.state ?? "pending";
      const live = request?.state === "pending";
      // The order matters: the stored entry overrides the defaults before it, while found and live
      // come last and are always computed.
      return {
        version: 1,
        conversationId,
        runId,
        state,
        userMessageSaved: false,
        ...request,
        found: request !== undefined,
        live,
      };
    },
  };
  return {
    operations,
    /** Of which conversations it still knows questions. */
    conversationIds: () => new Set([...known.values()].map(({ conversationId }) => conversationId)),
    /** Conversations that are being answered. */
    underWay: () =>
      [...known.values()].flatMap(({ state, conversationId }) => (state === "pending" ? [conversationId] : [])),
    /** Returns how many there were. */
    forget(conversationIds: ReadonlySet<string>): number {
      // Kept because the result is the difference: with 5 known runs, 2 of them in the given
      // conversations, it returns 2. Deleting from a Map while walking through it is allowed.
      const before = known.size;
      for (const { conversationId, runId } of known.values())
        if (conversationIds.has(conversationId)) known.delete(runId);
      writeFileSync(path, JSON.stringify([...known]));
      return before - known.size;
    },
  };
}
