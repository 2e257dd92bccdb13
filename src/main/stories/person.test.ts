/** A chat or a phone speaks for the person: no window of the session is needed, and all of them see what is said. */
import type { ApprovalEvent, PermissionRequest } from "@riziro/shared/messages";
import { permissionChoices } from "@riziro/shared/permissions";
import { expect, test, vi } from "vitest";
import { askedCommand } from "../../../tools/testing/asked-command";
import { runsAtWork, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

// Drives one session through `person`, the way in for whoever is not a window, while `page` plays
// the window beside it. The runs module keeps its real behaviour and merely has its calls
// recorded. One run goes through the whole test: it asks for a permission, is answered, falls
// silent and is stopped.
vi.mock("../agents/runs", { spy: true });
provideHome();

test("a turn is sent, reined in, answered and stopped from outside, and the first answer counts", async ({
  onTestFinished,
}) => {
  const host = await startAgentHost("pi");
  // Registered at once, so the host also ends when a later expectation fails.
  onTestFinished(host.end);
  const { sessionId, page } = host;
  const { person } = runsAtWork();
  const heard: ApprovalEvent["type"][] = [];
  const stopListening = person.follow((_, { type }) => void heard.push(type));

  expect(person.setPermissionMode(sessionId, "auto")).toMatchObject({ permissionMode: "auto" });
  const touch = (name: string) => ({ steps: [{ call: "Bash", with: { command: askedCommand(name) } }] });
  // Both calls are the same command, so one lasting permission has to cover the second. `silence`
  // then keeps the run open until it is stopped.
  host.provider.play(touch("a"), touch("a"), { steps: ["silence"] });
  await person.send({ sessionId, userMessage: "建两个文件" });
  // The first `send` returns while its run is still at work, so a second message is turned away.
  await expect(person.send({ sessionId, userMessage: "再来" })).rejects.toThrow("上一条消息仍在处理中");

  const first = await until(() => person.pendingRequests()[0] as PermissionRequest | undefined);
  const [, always] = permissionChoices(first);
  expect(always).toMatchObject({ label: "本次会话总是允许" });
  person.answer({ ...first, ...always! });
  // The window answers a request that is already settled. It gets an error, and its refusal
  // changes nothing.
  await expect(
    page.call("agent:permission:respond", { ...first, behavior: "deny", alwaysAllow: false }),
  ).rejects.toThrow("这个请求已经结束，无需再回答");
  // The same call once more is not asked about.
  await until(() => host.provider.requests.length === 3);
  expect(heard).toEqual(["asked", "settled"]);
  expect(host.events("permission_resolved")).toHaveLength(1);

  stopListening();
  expect(() => person.setEffort(sessionId, "low")).toThrow("Agent 正在运行");
  // A stop that names another run leaves this one alone. Without a name, the next line stops
  // whatever is running.
  expect(await person.stop(sessionId, "another")).toBe("already_finished");
  expect(await person.stop(sessionId)).toBe("stopped");
  await until(() => host.events("run_idle")[0]);
  expect((await host.record()).stoppedByUser).toBe(true);
});
