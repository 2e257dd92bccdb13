/*
 * Sets up one Claude adapter for a test and returns a `turn` that runs a query to its end. Each
 * call of `turn` merges a test's changes into a complete request, reads the stream message by
 * message, and hands back the messages together with the calls put to the host and the retries
 * told. Home, provider and adapter are shared by the turns of one `startClaude`, so a later turn
 * can resume an earlier session by passing on its `resume`.
 */
import { mkdirSync, mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentQueryRequest, ToolInput } from "@riziro/agent-core/contract";
import { withCallableParameters } from "@riziro/agent-core/foreign-tools";
import { createProcessGuard } from "@riziro/agent-core/processes";
import { textsIn } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RetryStatus } from "@riziro/shared/messages";
import { onTestFinished } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { readQuestion, startModelProvider } from "../../../../../tools/model-provider";
import { needs } from "../../../../../tools/testing/needs";
import { runsClaude } from "../../../../../tools/testing/wine";
import { createClaudeAdapter } from "./adapter";

export const KEY = "key-of-the-channel";
export const SESSION = "session";

/** The real library and its program, against the scripted provider, in a home of their own. */
export async function startClaude() {
  needs(runsClaude, "Claude");
  // On some systems, macOS among them, the temporary folder is reached through a symbolic link.
  // Resolved here, the paths that tests build equal those that a program reports.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "riziro-claude-")));
  const cwd = join(home, "work");
  mkdirSync(cwd);
  const provider = await startModelProvider({ key: KEY });
  const processes = createProcessGuard();
  const adapter = withCallableParameters(
    createClaudeAdapter({
      productVersion: "1.2.3",
      async extractText(file) {
        if (!/\.(docx|eml|pdf)$/.test(file)) throw new Error("不是文档");
        return "甲方\n乙方\n金额";
      },
    }),
  );
  // The programs and the provider end before the folder is removed, because a running program
  // could still write into it.
  onTestFinished(async () => {
    await Promise.all([processes.end(), provider.close()]);
    await removeFolder(home);
  });
  const credentials = { provider: "anthropic-compatible", baseUrl: provider.url, apiKey: KEY };

  async function turn(changes: Partial<AgentQueryRequest> = {}, onMessage?: (message: SDKMessage) => unknown) {
    const all: SDKMessage[] = [];
    const asked: [name: string, input: ToolInput][] = [];
    const retries: RetryStatus[] = [];
    let runtimeSessionId = "";
    const stream = adapter.query({
      sessionId: SESSION,
      prompt: "开始",
      model: "riziro-small",
      credentials,
      cwd,
      additionalDirectories: [],
      processes,
      commands: { watch: () => undefined, startInBackground: () => Promise.reject(new Error("no host")) },
      executionEnv: { env: { HOME: home }, shellKind: "posix", shellPath: "/bin/bash" },
      stateDirectories: { runtime: join(home, "state"), session: join(home, "session") },
      promptsFor: () => ({ systemPrompt: "你是助手" }),
      tools: [],
      disallowedTools: [],
      permissionMode: () => "auto",
      allowance: { spend() {}, reachedLimit: () => undefined },
      abortSignal: new AbortController().signal,
      onSessionId: (id) => (runtimeSessionId = id),
      onRetry: (status) => retries.push(status),
      ...changes,
      // Stands after `...changes`, so a test that brings its own decision still has its calls
      // recorded in `asked`. Without one each call is allowed with its input unchanged.
      async canUseTool(name, input, call) {
        asked.push([name, input]);
        return changes.canUseTool?.(name, input, call) ?? { behavior: "allow", updatedInput: input };
      },
    });
    for await (const message of stream) {
      all.push(message);
      // The next message is not read until this settles, so a test can hold the stream at a chosen
      // message.
      await onMessage?.(message);
    }
    // Partials remain in `all` alone. Counted here, a growing reply would put its text into `said`
    // several times.
    const final = all.filter((message) => !message._partial);
    const replies = final.filter((message) => message.type === "assistant");
    const blocks = replies.flatMap((reply) => reply.message.content);
    return {
      all,
      asked,
      retries,
      replies,
      blocks,
      said: textsIn(blocks),
      results: final.filter((message) => message.type === "result"),
      resume: { runtimeSessionId },
    };
  }

  const lastBody = () => provider.requests.at(-1)!.body;
  return {
    home,
    cwd,
    provider,
    adapter,
    credentials,
    turn,
    lastSent: () => JSON.stringify(lastBody()),
    lastQuestion: () => readQuestion(lastBody()),
  };
}
