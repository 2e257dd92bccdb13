/** After a turn that went well: one sentence that the person is likely to send next. Whatever fails, there is just none. */
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { atomicWriteFileSync } from "@riziro/storage/files";
import type { RunCompletion } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { AskModel } from "../../models/channels";
import type { AccompaniedTurn, TurnCompanion } from "../runs";
import type { Sessions } from "../../workplace/sessions";
import { cleanSuggestion, deservesSuggestion, suggestionQuestion } from "./rules";

interface SuggestionPorts {
  folder: string;
  sessions: Pick<Sessions, "getSession" | "readPage">;
  askModel: AskModel;
  isEnabled(): boolean;
  isShown(sessionId: string): boolean;
}

/**
 * A suggestion holds only as long as the message that it follows is the session's last: not after another turn, and not
 * after a rewind.
 */
interface StoredSuggestion {
  suggestion: string;
  /**
   * The uuid of the turn's last message. If that message has none, JSON leaves the key out, and
   * reading the file gives undefined again.
   */
  after: string | undefined;
}

const TIME_LIMIT_MS = 20_000;
/** Some models think first, and that counts too. */
const MAX_TOKENS = 256;

/**
 * A finished turn goes from the companion to schedule and generate, which writes one file per
 * session and emits the event. A page that asks later gets the same text through read, which
 * checks again that it still fits.
 */
export function createSuggestions({ folder, sessions, askModel, isEnabled, isShown }: SuggestionPorts) {
  // Holds the controller of the session's latest generation until that settles, so that a new turn
  // or clear can stop it.
  const pending = new Map<string, AbortController>();
  const pathOf = (sessionId: string) => join(folder, `${assertSafePathSegment(sessionId, "sessionId")}.json`);

  // The abort comes before the removal: a generation still waiting for its answer then fails its
  // last check and cannot write the file anew. With force, a missing file is no error.
  async function clear(sessionId: string): Promise<void> {
    pending.get(sessionId)?.abort();
    await rm(pathOf(sessionId), { force: true });
  }

  const isLast = async (sessionId: string, uuid: string | undefined) =>
    (await sessions.readPage(sessionId, { tail: 1 })).messages.at(-1)?.uuid === uuid;

  async function generate(turn: AccompaniedTurn, completion: RunCompletion, cancel: AbortSignal): Promise<void> {
    const { sessionId, modelId } = turn.request;
    const session = sessions.getSession(sessionId);
    // These checks need no model, so a turn that fails one costs no request.
    if (!session || !isEnabled() || !isShown(sessionId) || !deservesSuggestion(completion, session)) return;
    const question = suggestionQuestion(completion.messages);
    if (!question) return;
    const { system, user, lastPrompt } = question;
    // Whichever comes first ends the request: the session's own cancellation or the 20 seconds.
    const signal = AbortSignal.any([cancel, AbortSignal.timeout(TIME_LIMIT_MS)]);
    const answer = await askModel(turn.channel.id, modelId, {
      system,
      user,
      maxTokens: MAX_TOKENS,
      wantsJson: false,
      signal,
    });
    const suggestion = cleanSuggestion(answer, lastPrompt);
    const after = completion.messages.at(-1)?.uuid;
    // The abort is looked at after the last await. As the write below is synchronous, no new turn
    // can begin between this check and the file.
    if (!suggestion || !(await isLast(sessionId, after)) || cancel.aborted) return;
    atomicWriteFileSync(pathOf(sessionId), JSON.stringify({ suggestion, after } satisfies StoredSuggestion));
    turn.emit({ type: "turn_suggestion", suggestion });
  }

  // Returns at once, so the end of the turn does not wait for the model.
  function schedule(turn: AccompaniedTurn, completion: RunCompletion): void {
    const { id } = turn.session;
    const own = new AbortController();
    pending.set(id, own);
    // A cancelled generation ends silently, while a timeout is logged because it does not abort
    // the own controller. The entry is deleted only if it is still this one, else a later turn's
    // controller would be lost.
    generate(turn, completion, own.signal)
      .catch(
        (error: unknown) => own.signal.aborted || console.warn(`[输入建议] 模型请求失败: ${(error as Error).message}`),
      )
      .finally(() => pending.get(id) === own && pending.delete(id));
  }

  async function read(sessionId: string): Promise<string | null> {
    try {
      const { suggestion, after } = JSON.parse(await readFile(pathOf(sessionId), "utf8")) as StoredSuggestion;
      // The await stands inside the try, so a page that cannot be read gives null just as a
      // missing or broken file does.
      return typeof suggestion === "string" && (await isLast(sessionId, after)) ? suggestion : null;
    } catch {
      return null;
    }
  }

  const companion: TurnCompanion = {
    name: "输入建议",
    begin(turn) {
      pending.get(turn.session.id)?.abort();
      return { end: (completion) => schedule(turn, completion) };
    },
  };

  return {
    companion,
    clear,
    registerHandlers(messages: PageMessages): void {
      messages.handle("agent:get-turn-suggestion", (_, id) =>
        isEnabled() && sessions.getSession(id) ? read(id) : null,
      );
      messages.handle("agent:clear-turn-suggestion", (_, id) => clear(id));
    },
  };
}
