/** The person has written on while the agent works, and closed the main window. Only their plans are still open. */
import { randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentMessage, WaitingMessages } from "@riziro/shared/waiting-messages";
import { heldPathOf } from "@riziro/shared/waiting-messages";
import { expect, test } from "vitest";
import { inJson, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

test("what waits for the end of a turn is sent with its files though no page is there, one with each end", async ({
  onTestFinished,
}) => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { page, sessionId, provider, desktop } = host;
  const file = { sessionId, id: randomUUID() };
  await page.call("drafts:hold-file", file, Buffer.from("a,1"));
  const table = { id: "1", filename: "表.csv", mediaType: "text/csv", size: 3, localPath: heldPathOf(file) };
  const message = (text: string, attachments: AgentMessage["attachments"] = []) => ({
    id: randomUUID(),
    text,
    attachments,
  });
  // A large one stays where it lies.
  const film = {
    id: "2",
    filename: "片.mp4",
    mediaType: "video/mp4",
    size: 4,
    localPath: join(host.layout.agentRunsPath, "../../片.mp4"),
  };
  writeFileSync(film.localPath, "film");
  const messages = [message("第二问", [table]), message("第三问", [film])];
  await page.call("drafts:exchange", "waiting-messages", sessionId, null, { messages } satisfies WaitingMessages);
  provider.play(
    { steps: [{ say: "答" }, { waitMs: 1000 }, { say: "一" }] },
    { steps: [{ say: "答二" }] },
    { steps: ["silence"] },
  );
  await host.send("第一问");
  await page.call("planning:open-window");
  const [main] = desktop.windows.all();
  await main!.userCloses();
  expect(desktop.windows.all()).not.toContain(main);

  await until(() => host.asked().length === 3);
  expect(host.asked()[2]).toMatch(/第一问.*答.*第二问.*答二.*第三问/);
  // The path stands in JSON.
  const [, path] = /- 表\.csv: ((?:[^\\]|\\\\)+)/.exec(host.asked()[1]!)!;
  expect(readFileSync(JSON.parse(`"${path}"`) as string, "utf8")).toBe("a,1");
  expect(host.asked()[2]).toContain(`- 片.mp4: ${inJson(film.localPath)}`);
});

test("a goal that the person lets go on from their plans ends the rest that a stop has brought to what waits", async ({
  onTestFinished,
}) => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { page, sessionId, provider, desktop } = host;
  provider.play({ steps: ["silence"] }, { steps: [{ say: "还在做" }] }, { steps: ["silence"] });
  await page.call("agent:goal-start", sessionId, "整理资料");
  await until(() => host.asked().length === 1);
  const messages = [{ id: randomUUID(), text: "顺便看看这个", attachments: [] }];
  await page.call("drafts:exchange", "waiting-messages", sessionId, null, { messages } satisfies WaitingMessages);
  await page.call("planning:open-window");
  const [main] = desktop.windows.all();
  await main!.userCloses();
  const plans = desktop.windows.all().at(-1)!.page;
  await plans.call("agent:stop", sessionId);
  await until(async () => (await plans.call("agent:goal-get", sessionId))?.status === "paused");
  await plans.call("agent:goal-resume", sessionId);
  await until(() => host.asked().length === 3);
  expect(host.asked()[2]!.includes("顺便看看这个")).toBe(true);
});
