// The real library against the scripted provider, in a folder of its own.
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { AgentQueryRequest, CanUseTool, ToolInput } from "@riziro/agent-core/contract";
import { createProcessGuard } from "@riziro/agent-core/processes";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RetryStatus } from "@riziro/shared/messages";
import { onTestFinished, vi } from "vitest";
import { startModelProvider, type Script } from "../../../tools/model-provider";
import { createPiAdapter } from "./adapter";

export const KEY = "sk-the-only-right-key";
export const SESSION = "session-1";

/**
 * A script of one step, which is one reply of the model. `call` makes its counterpart, where the
 * reply asks for a tool.
 */
export const say = (text: string): Script => ({ steps: [{ say: text }] });
export const call = (name: string, input: object = {}): Script => ({ steps: [{ call: name, with: input }] });

/**
 * What stands here replaces the bench's own values, as `turn` spreads it last into the request.
 * `onMessage` is taken out before that and is not handed to the adapter.
 */
type TurnOptions = Partial<AgentQueryRequest> & { onMessage?(message: SDKMessage): void };

export async function openBench({ provider: providerId = "anthropic", suffix = "", model = "riziro-small" } = {}) {
  vi.stubEnv("RIZIRO_RETRY_BASE_MS", "1");
  // The temporary folder is a symbolic link on some systems. With the real path, `cwd` is spelled
  // the same as a path that has been resolved.
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), "riziro-pi-")));
  const cwd = path.join(root, "work");
  mkdirSync(cwd);
  const provider = await startModelProvider({
    key: KEY,
    models: [{ id: model, name: model }],
    answer: () => say("好的"),
  });
  const adapter = createPiAdapter({
    productVersion: "1.2.3",
    async extractText(file) {
      // "contract.docx" gives the three lines below; "notes.txt" is refused, and so is "A.DOCX",
      // as the match heeds case.
      if (!/\.(docx|eml)$/.test(file)) throw new Error("不是文档");
      return "甲方\n乙方\n金额";
    },
  });
  // Needs a running test, to which the clean-up is bound. The adapter goes first, while the
  // provider and the folder that it works with still exist. The last step takes back all stubbed
  // variables, those of the test itself included.
  onTestFinished(async () => {
    adapter.dispose();
    await provider.close();
    rmSync(root, { recursive: true, force: true });
    vi.unstubAllEnvs();
  });

  // `turn` reads `credentials`, `resume` and `decide` from this object at each call, so a test may
  // replace them between two turns, or `decide` even during one.
  const bench = {
    adapter,
    provider,
    cwd,
    credentials: { provider: providerId, baseUrl: provider.url + suffix, apiKey: KEY },
    asked: [] as [tool: string, input: ToolInput][],
    retries: [] as RetryStatus[],
    /** Each turn goes on from the one before, as in a session. */
    resume: undefined as AgentQueryRequest["resume"],
    decide: (async (_tool, input) => ({ behavior: "allow", updatedInput: input })) as CanUseTool,
    // Undefined, not a text, as long as no request has come in.
    lastBody: () => JSON.stringify(provider.requests.at(-1)?.body),

    /** Resolves with the final messages; `onMessage` sees the partial ones too. */
    async turn(prompt: string, { onMessage, ...changes }: TurnOptions = {}): Promise<SDKMessage[]> {
      const messages: SDKMessage[] = [];
      const stream = adapter.query({
        sessionId: SESSION,
        prompt,
        model,
        credentials: bench.credentials,
        cwd,
        additionalDirectories: [],
        processes: createProcessGuard(),
        commands: { watch: () => undefined, startInBackground: () => Promise.reject(new Error("no host")) },
        executionEnv: { env: {} },
        stateDirectories: { runtime: path.join(root, "runtime"), session: path.join(root, "pi") },
        promptsFor: () => ({ systemPrompt: "你是 Riziro。" }),
        tools: [],
        disallowedTools: [],
        // The call is noted before the verdict, so `asked` holds the refused ones too. A
        // `canUseTool` among the changes replaces both the note and `decide`.
        canUseTool: (tool, input, made) => (bench.asked.push([tool, input]), bench.decide(tool, input, made)),
        permissionMode: () => "auto",
        allowance: { spend() {}, reachedLimit: () => undefined },
        resume: bench.resume,
        abortSignal: new AbortController().signal,
        // Kept as soon as it is reported, for the next turn. With `resume: undefined` among the
        // changes a turn starts afresh, and what it reports then takes this place.
        onSessionId: (runtimeSessionId, file) => (bench.resume = { runtimeSessionId, file }),
        onRetry: (status) => bench.retries.push(status),
        ...changes,
      });
      // The turn ends when the stream does. If the stream throws, `turn` rejects and the gathered
      // messages are lost, save for what `onMessage` has seen.
      for await (const message of stream) {
        if (!message._partial) messages.push(message);
        onMessage?.(message);
      }
      return messages;
    },
  };
  return bench;
}

/** A line for each thing that happened. */
export function outline(messages: readonly SDKMessage[]): string[] {
  return messages.flatMap((message) => {
    if (message.type === "result" || message.type === "system") return [`${message.type} ${message.subtype}`];
    if (message.type !== "assistant" && message.type !== "user") return [];
    const blocks = typeof message.message.content === "string" ? [] : message.message.content;
    const lines = blocks.flatMap((block) => {
      if (block.type === "text") return [`say ${block.text}`];
      if (block.type === "tool_use") return [`call ${block.name}`];
      if (block.type !== "tool_result") return [];
      // Parts are joined without a gap: the text "done" and a picture give "got done[image]".
      const text = (block.content as { text?: string }[]).map((part) => part.text ?? "[image]").join("");
      return [`${block.is_error ? "failed" : "got"} ${text.trim()}`];
    });
    // The error comes after the lines of the blocks, and stands alone when the reply has none.
    return message.type === "assistant" && message.error ? [...lines, `error ${message.error.message}`] : lines;
  });
}

/** What the tools have answered. */
export const answersIn = (messages: readonly SDKMessage[]): string[] =>
  outline(messages).filter((line) => /^(got|failed) /.test(line));
