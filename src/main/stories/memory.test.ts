/** What an agent writes down today is there tomorrow, for other agents and for the person. */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, test } from "vitest";
import { MODEL, endsHeardBy, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// Lets a scripted model write one fact about the person and one note about the work, then looks
// for both from other places. The fact goes through the global memory tool and must reach a
// session in another workspace. The note is written as a plain file into a folder that the prompt
// names, and is found by search. Each check on what the model knows reads the latest request, so
// it has to come after the turn it is about.
provideHome();

/** The results that the model has been given in its latest request. */
const heard = (host: AgentHost) => host.asked().at(-1)!.replaceAll('\\\\\\"', '"').replaceAll('\\"', '"');

/**
 * Asks in a fresh workspace, where nothing from the first one's folder is at hand, and returns
 * once that run has ended.
 */
async function askElsewhere(host: AgentHost, userMessage: string): Promise<void> {
  const { page, channelId } = host;
  const workspace = await page.call("agent:create-workspace", "另一个工作区");
  const { id: sessionId } = await page.call("agent:ensure-project-draft-session", workspace.id, channelId, MODEL);
  // Counted before sending. A run that ended quickly would otherwise already be in the count, and
  // the wait would never finish.
  const before = endsHeardBy(page).length;
  await page.call("agent:send-message", { sessionId, userMessage, channelId, modelId: MODEL, uuid: randomUUID() });
  await until(() => endsHeardBy(page).length > before);
}

test.each(["pi", "claude"] as const)(
  "%s remembers the person everywhere, and the work where it was done",
  async (runtime) => {
    const host = await startAgentHost(runtime);
    try {
      const { page, provider, workspace } = host;
      const entry = "习惯用暗色主题，讨厌弹窗";
      provider.play(
        { steps: [{ call: "mcp__global-memory__append_global_memory", with: { category: "preferences", entry } }] },
        { steps: [{ say: "记住了" }] },
      );
      await host.turn("记住：我习惯用暗色主题，讨厌弹窗");
      expect(heard(host)).toContain('"added": true');

      // The folder is taken from the prompt itself, between the backticks after the heading, so
      // the note goes where the agent was told to write.
      const folder = /Riziro Memory\*\*（`(.*?)`/.exec(heard(host))![1]!;
      const note = "发布前要在服务器上换证书，否则部署失败。";
      provider.play(
        { steps: [{ call: "Write", with: { file_path: join(folder, "发布.md"), content: note } }] },
        { steps: [{ call: "mcp__memory-archive__search_memory", with: { query: "部署" } }] },
        { steps: [{ say: "找到了" }] },
      );
      await host.turn("把发布的坑记下来，再查一查");
      // The search runs in the same turn as the write, so a new note has to be found without a
      // restart or a new session.
      expect(heard(host)).toContain(`"content": "${note}"`);

      provider.play(
        { steps: [{ call: "mcp__global-memory__search_global_memory", with: { query: "弹窗" } }] },
        { steps: [{ say: "你讨厌弹窗" }] },
      );
      await askElsewhere(host, "我对界面有什么偏好？请查一查你的记忆");
      // The index comes with the prompt and names the file of the category `preferences`. `[^]`
      // also matches line breaks, which a dot would not.
      expect(heard(host)).toMatch(/<global_user_memory_index>[^]*preferences\.md[^]*<\/global_user_memory_index>/);
      // The entry itself comes back as a list item from the search, so the fact is reachable from
      // a workspace where it was never told.
      expect(heard(host)).toContain(`- ${entry}`);

      // The person reads the same files through the window's calls: the fact by its file name
      // alone, the note by its workspace too.
      expect((await page.call("agent:read-global-memory-file", "preferences.md")).content).toContain(entry);
      expect(await page.call("agent:read-workspace-auto-memory-file", workspace.slug, "发布.md")).toMatchObject({
        content: note,
      });
    } finally {
      await host.end();
    }
  },
);
