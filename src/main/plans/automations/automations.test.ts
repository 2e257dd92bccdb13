import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AutomationCreateInput } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import type { StoredAgentSession } from "../../workplace/sessions";
import { createAutomationTools } from "./agent-tools";
import { registerAutomationHandlers } from "./handlers";
import { openAutomationIndex } from "./index-file";
import { scheduledTriggerId } from "./occurrences";
import { createAutomationService } from "./service";

let folder: string;
const path = () => join(folder, "automations.json");
const start = new Date(2026, 4, 6, 10).getTime();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-automations-"));
  vi.useFakeTimers({ now: start, toFake: ["Date"] });
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await removeFolder(folder);
});

function open() {
  const index = openAutomationIndex(path());
  const service = createAutomationService({
    index,
    presetReferenceForAutomation: () => undefined,
    assertValidBoundAutomation({ boundSessionId }) {
      if (boundSessionId === "gone") throw new Error("目标会话绑定无效：绑定会话不存在或不可访问");
    },
    validatePresetReference: () => {},
    changed: () => {},
  });
  const create = (input: Partial<AutomationCreateInput> = {}) =>
    service.createAutomation({
      name: "日报",
      prompt: "写日报",
      scheduleType: "daily",
      timeOfDay: "09:00",
      channelId: "c",
      workspaceId: "w",
      ...input,
    });
  const queue = (automationId: string, scheduledAt: number) => {
    const triggerId = scheduledTriggerId(automationId, scheduledAt);
    const times = { scheduledAt, createdAt: start, updatedAt: start };
    return service.enqueueAutomationTrigger({
      triggerId,
      occurrenceId: triggerId,
      automationId,
      status: "queued",
      ...times,
    });
  };
  return { index, service, create, queue };
}

test("a change of the schedule calls off what waits, another change does not, and a refused one changes nothing", () => {
  const { service, create, queue, index } = open();
  const { id, nextRunAt } = create();
  const { triggerId } = queue(id, nextRunAt!);
  const state = () => service.getAutomationTrigger(triggerId);
  service.updateAutomation({ id, name: "周报", timeOfDay: ["09:00"], dayOfWeek: [1], intervalMinutes: 60 });
  expect([state()!.status, service.getAutomation(id)!.nextRunAt]).toEqual(["queued", nextRunAt]);

  const stored = JSON.stringify(index.read());
  expect(() => service.updateAutomation({ id, name: "x", boundSessionId: "gone" })).toThrow("目标会话绑定无效");
  expect(() => service.updateAutomation({ id, name: "x", timeZone: "Nowhere" })).toThrow();
  expect(JSON.stringify(index.read())).toBe(stored);

  service.updateAutomation({ id, timeOfDay: ["18:00"] });
  expect(state()).toMatchObject({ status: "cancelled", error: "调度配置已变更" });
  expect(service.getAutomation(id)!.nextRunAt).toBe(new Date(2026, 4, 6, 18).getTime());
});

test("a single run that never came about can be turned on again, and counts once it has run", () => {
  const { service, create, queue } = open();
  const { id } = create({ scheduleType: "once", scheduledAt: start - 1 });
  queue(id, start - 1);
  service.updateAutomation({ id, active: false });
  expect(queue(id, start - 1).status).toBe("failed");
  service.updateAutomation({ id, active: true });
  const { triggerId, status } = queue(id, start - 1);
  expect(status).toBe("queued");
  const run = { runAt: start, sessionId: "s", status: "success", durationMs: 1 } as const;
  expect(service.settleAutomationTrigger(triggerId, run)).toMatchObject({ active: false, completedAt: start });
  expect(service.settleAutomationTrigger(triggerId, run)).toBeUndefined();

  expect(() => service.updateAutomation({ id, active: true })).toThrow("请先设置新的时间");
  expect(service.updateAutomation({ id, active: true, scheduledAt: start + 1 })!.active).toBe(true);
});

test("a single run that the host's end cut off is over, and shows that it was not done", () => {
  const { service, create, queue } = open();
  const { id } = create({ scheduleType: "once", scheduledAt: start });
  const run = { runAt: start, sessionId: "s", status: "error", error: "Riziro 退出", durationMs: 1 } as const;
  const settled = service.settleAutomationTrigger(queue(id, start).triggerId, run, { againAt: undefined });
  expect(settled).toMatchObject({ active: false, dispatchBlockReason: "Riziro 退出" });
});

test("who tries a single run out before its time still gets it then", () => {
  const { service, create, queue } = open();
  const { id } = create({ scheduleType: "once", scheduledAt: start + 60_000 });
  const trial = {
    triggerId: "trial",
    occurrenceId: "trial",
    automationId: id,
    kind: "manual",
    status: "queued",
  } as const;
  service.enqueueAutomationTrigger({ ...trial, scheduledAt: start, createdAt: start, updatedAt: start });
  const run = { runAt: start, sessionId: "s", status: "success", durationMs: 1 } as const;
  expect(service.settleAutomationTrigger("trial", run)).toMatchObject({ active: true, nextRunAt: start + 60_000 });
  const { triggerId } = queue(id, start + 60_000);
  expect(service.settleAutomationTrigger(triggerId, run)).toMatchObject({ active: false, runCount: 2 });
});

test("an older file is brought up to date, a damaged one is set aside, and what was running is named", () => {
  const automation = {
    id: "a",
    name: "a",
    prompt: "a",
    sessionMode: "new",
    permissionMode: "auto",
    timeOfDay: "08:30",
    dayOfWeek: 5,
  };
  const trigger = { triggerId: "t", automationId: "a", status: "running" };
  writeFileSync(
    path(),
    JSON.stringify({ version: 3, automations: [null, "a", automation], triggers: [null, trigger, { status: "?" }] }),
  );
  const { index } = open();
  expect(index.read()).toMatchObject({
    version: 4,
    automations: [{ sessionMode: "daily", permissionMode: "bypassPermissions", timeOfDay: ["08:30"], dayOfWeek: [5] }],
  });
  expect(index.interrupted).toMatchObject([{ triggerId: "t" }]);
  expect(JSON.parse(readFileSync(path(), "utf8"))).toEqual(index.read());

  rmSync(`${path()}.bak`);
  writeFileSync(path(), "{ damaged");
  const anew = open();
  expect(anew.service.listAutomations()).toEqual([]);
  anew.create();
  expect(readdirSync(folder).some((name) => name.includes("damaged"))).toBe(true);
});

test("an agent reads and gives times in words, and orders nothing for the past, which would start at once", async () => {
  const { service, create } = open();
  const call = async (name: string, input: Record<string, unknown>) => {
    const tools = createAutomationTools({
      service,
      runAutomationNow: async () => "begun",
      deleteAutomation: service.deleteAutomation,
      orderedIn: () => undefined,
      currentAutomationId: undefined,
      turn: { sessionId: "s", initiator: "user" },
      session: { id: "s", workspaceId: "w", channelId: "c" } as StoredAgentSession,
    });
    const { content } = await tools.find((tool) => tool.name === name)!.run(input, {} as never);
    return JSON.parse((content[0] as { text: string }).text) as object;
  };
  const once = { name: "a", prompt: "a", scheduleType: "once" };
  expect(await call("create_automation", { ...once, scheduledAt: "2026-05-07 周四 09:00" })).toMatchObject({
    automation: { active: true, scheduledAt: "2026-05-07 周四 09:00", nextRunAt: "2026-05-07 周四 09:00" },
  });
  const tokyo = { timeZone: "Asia/Tokyo", scheduledAt: "2026-05-07 09:00" };
  await call("create_automation", { ...once, ...tokyo });
  expect(service.listAutomations()[1]!.nextRunAt).toBe(Date.UTC(2026, 4, 7));
  for (const scheduledAt of ["2025-05-07 09:00", "2026-05-07", "1778115600000"])
    await expect(call("create_automation", { ...once, scheduledAt })).rejects.toThrow(/已经过去|几点几分|看不懂/);

  const { id } = create({ scheduleType: "once", scheduledAt: start - 1, active: false });
  await expect(call("update_automation", { id, active: true })).rejects.toThrow(
    "已经过去，现在是 2026-05-06 周三 10:00",
  );
  await call("update_automation", { id, active: true, scheduledAt: "2026-05-06 10:01" });
  expect(service.getAutomation(id)).toMatchObject({ active: true, nextRunAt: start + 60_000 });
});

test("a page moves no single run into the past, and switches none on that is over: it would start at once", () => {
  const { service, create } = open();
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const messages = { handle: (name: string, handler: never) => handlers.set(name, handler) };
  registerAutomationHandlers(messages as never, { service } as never);
  const scheduledAt = start + 3_600_000;
  const { id } = create({ scheduleType: "once", scheduledAt });
  const update = (fields: Partial<AutomationCreateInput>) => handlers.get("automation:update")!({}, { id, ...fields });
  expect(() => update({ scheduledAt: start - 3_600_000 })).toThrow("已经过去");
  expect(service.getAutomation(id)).toMatchObject({ scheduledAt, nextRunAt: scheduledAt });
  vi.setSystemTime(scheduledAt + 60_000);
  expect(update({ name: "周报", scheduleType: "once", scheduledAt })).toMatchObject({ name: "周报" });
  update({ scheduleType: "daily" });
  expect(() => update({ scheduleType: "once" })).toThrow("已经过去");

  const missed = create({ scheduleType: "once", scheduledAt: start, active: false });
  const toggle = (active: boolean) => handlers.get("automation:toggle")!({}, missed.id, active);
  expect(() => toggle(true)).toThrow("已经过去");
  expect(() => handlers.get("automation:update")!({}, { id: missed.id, active: true })).toThrow("已经过去");
  expect(toggle(false)).toMatchObject({ active: false });
});

test("an agent's list is short, without what strangers wrote for other projects, and it cannot add without end", async () => {
  const { service, create } = open();
  create({ prompt: "长".repeat(100_000) });
  create({ name: "外来", channelId: undefined, workspaceId: "other" });
  const call = async (name: string, input: Record<string, unknown>, using: Partial<typeof service> = {}) => {
    const tools = createAutomationTools({
      service: { ...service, ...using },
      runAutomationNow: async () => "begun",
      deleteAutomation: service.deleteAutomation,
      orderedIn: () => undefined,
      currentAutomationId: undefined,
      turn: { sessionId: "s", initiator: "user" },
      session: { id: "s", workspaceId: "w" } as StoredAgentSession,
    });
    return JSON.stringify(await tools.find((tool) => tool.name === name)!.run(input, {} as never));
  };
  const list = await call("list_automations", {});
  expect(list).toContain("日报");
  expect(list).not.toContain("外来");
  expect(list.length).toBeLessThan(3_000);
  const many = { listAutomations: () => Array.from({ length: 200 }, () => service.listAutomations()[0]!) };
  const daily = { name: "a", prompt: "a", scheduleType: "daily", timeOfDay: "09:00" };
  await expect(call("create_automation", daily, many)).rejects.toThrow("已有 200 个定时任务");
});
