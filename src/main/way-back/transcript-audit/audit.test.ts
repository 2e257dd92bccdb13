/*
 * Runs the audit over six made-up sessions, whose logs are real files in a temporary folder, and
 * checks which are reported and in what order.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { StoredAgentSession } from "../../workplace/sessions";
import { auditAgentTranscripts } from ".";

test("a transcript of the other runtime is listed first, then the largest difference", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-audit-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const cases: Record<string, { agentRuntime: AgentRuntime; own: number } & Partial<Record<AgentRuntime, number>>> = {
    equal: { agentRuntime: "pi", pi: 2, own: 2 },
    near: { agentRuntime: "pi", pi: 2, own: 3 },
    far: { agentRuntime: "pi", pi: 12, own: 10 },
    lost: { agentRuntime: "pi", own: 1 },
    crossed: { agentRuntime: "pi", claude: 1, own: 1 },
    twin: { agentRuntime: "claude", pi: 1, claude: 1, own: 1 },
  };
  // The file gets one user line, the given number of replies and a torn last line; only the
  // replies may count.
  function fileWith(name: string, replies: number, type: string): string {
    // A runtime's lines all have the type "message", so there a reply can be told only by its
    // role. With an empty `type`, the role serves as both.
    const line = (role: string) => JSON.stringify({ type: type || role, message: { role, content: [{}] } });
    writeFileSync(join(folder, name), `${line("user")}\n${`${line("assistant")}\n`.repeat(replies)}{"torn`);
    return join(folder, name);
  }
  const findings = await auditAgentTranscripts({
    sessions: {
      listSessions: () =>
        Object.entries(cases).map(
          ([id, { agentRuntime }]) => ({ id, agentRuntime, sdkSessionId: id }) as StoredAgentSession,
        ),
      logPathOf: (id) => fileWith(id, cases[id]!.own, ""),
    },
    transcriptOf({ id }, runtime) {
      const replies = cases[id]![runtime];
      return Promise.resolve(replies ? fileWith(`${id}-${runtime}`, replies, "message") : undefined);
    },
  });
  // "equal" has nothing to report and "lost" has no runtime file at all. "crossed" and "twin"
  // weigh the same and keep their listed order; "far" differs by 2, "near" by 1.
  expect(findings.map(({ sessionId }) => sessionId)).toEqual(["crossed", "twin", "far", "near"]);
  expect(findings[2]?.detail).toBe("Pi 记录有 12 条对话消息，Riziro 历史有 10 条");
});
