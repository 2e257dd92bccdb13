/*
 * Answers what a page asks about automations and recommendations. Input from a page is unknown
 * data: it is reduced to the permitted fields and checked here, and only then handed to the
 * service, which does the storing. Creating and updating share one path of checks, while an update
 * or a switch also looks at the stored automation to judge what the change would lead to. A failed
 * check throws before the service is asked to write. Maintenance is answered here for a single
 * operation.
 */
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import { isRecord, type EveryField } from "@riziro/shared";
import { readMaintenanceRequest } from "@riziro/shared/automations";
import { messagingPlatforms } from "@riziro/shared/bots";
import type {
  Automation,
  AutomationCreateInput,
  AutomationNotificationTarget,
  AutomationStart,
  AutomationUpdate,
} from "@riziro/shared/messages";
import { assertNotDue, assertSchedule, checkAutomationFields } from "./inputs";
import type { Recommendations } from "./recommendations";
import type { AutomationService } from "./service";

interface HandlerParts {
  service: AutomationService;
  runAutomationNow(id: string): Promise<AutomationStart>;
  deleteAutomation(id: string): boolean;
  recommendations: Recommendations;
  /** Another one after every change of the Core. */
  coreGeneration(): number;
  /**
   * Undefined, rather than a promise, means that the service's own list is to be used.
   */
  automationsElsewhere(window: DesktopWindow): Promise<Automation[]> | undefined;
  /** In which automations can report. */
  listChats(): unknown[];
}

/** What a window may set. */
const fields = Object.keys({
  name: true,
  prompt: true,
  scheduleType: true,
  intervalMinutes: true,
  timeOfDay: true,
  dayOfWeek: true,
  dayOfMonth: true,
  timeZone: true,
  scheduledAt: true,
  maxRuns: true,
  channelId: true,
  modelId: true,
  agentRuntime: true,
  workspaceId: true,
  permissionMode: true,
  presetId: true,
  sessionMode: true,
  notificationTargets: true,
  sourceSessionId: true,
  boundSessionId: true,
  active: true,
} satisfies EveryField<AutomationUpdate, "id" | "presetReference" | "promptAuthor">);

/**
 * An assertion function: after the call TypeScript treats the condition as true, which is what
 * lets unknown values be used further down without casts.
 */
function needs(isFine: boolean, message: string): asserts isFine {
  if (!isFine) throw new Error(message);
}
const isWritten = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

/**
 * Returns a new object with the listed fields only, so anything else that a page sends is dropped
 * silently, a promptAuthor included.
 */
function windowInput(given: unknown, isNew: boolean): Record<string, unknown> {
  needs(isRecord(given), "input 必须是对象");
  // Undefined fields are left out altogether, so assertBindable can ask with "in" what was really
  // given. Null is kept and counts as given.
  const input = Object.fromEntries(
    fields.flatMap((field) => (given[field] === undefined ? [] : [[field, given[field]]])),
  );
  for (const field of ["name", "prompt"]) {
    // A new automation needs both texts. An update may leave either out, but may not blank it.
    const isFine = isWritten(input[field]) || (!isNew && input[field] === undefined);
    needs(isFine, `${field} ${isNew ? "必填" : "不能为空"}`);
  }
  // The service takes a limit that is none for "no limit".
  checkAutomationFields({ ...input, maxRuns: undefined });
  for (const field of ["channelId", "modelId", "workspaceId", "sourceSessionId"]) {
    // Null is turned into undefined first and so passes; it is the way to clear one of these
    // fields.
    needs(["string", "undefined"].includes(typeof (input[field] ?? undefined)), `非法的 ${field}`);
  }
  const { boundSessionId, notificationTargets } = input;
  const isSessionId = typeof boundSessionId === "string" && boundSessionId.length <= 200;
  needs(boundSessionId === undefined || isSessionId, "boundSessionId 必须是有效的会话 ID 字符串");
  if (notificationTargets !== undefined) checkTargets(notificationTargets);
  // The author is set here and never read from the page. Without a prompt it is not set, so an
  // update of other fields does not claim the stored prompt for the user.
  return { ...input, ...(isWritten(input.prompt) && { promptAuthor: { type: "user" } }) };
}

/** Only who changes one of the three is told. */
function assertBindable(input: Record<string, unknown>, stored?: Automation): void {
  // An update of, say, the name alone passes, even if the stored binding would no longer hold.
  if (!["boundSessionId", "workspaceId", "channelId"].some((field) => field in input)) return;
  // Given values win over stored ones. For a bound automation with workspace "w" and channel "c",
  // an update with channelId null merges to no channel and is refused.
  const { boundSessionId, workspaceId, channelId } = { ...stored, ...input };
  needs(!boundSessionId || Boolean(workspaceId && channelId), "绑定目标会话前必须配置工作区与渠道");
}

/**
 * An empty list passes, and a single bad target refuses the whole list.
 */
function checkTargets(targets: unknown): asserts targets is AutomationNotificationTarget[] {
  needs(Array.isArray(targets), "notificationTargets 必须是数组");
  needs(targets.length <= 5, "notificationTargets 最多 5 个");
  for (const target of targets as unknown[]) {
    needs(isRecord(target), "notificationTargets 包含非法目标");
    const { type, enabled, trigger, botId, chatId } = target;
    // Asks for own keys only, so an inherited name such as "toString" is no platform.
    needs(Object.hasOwn(messagingPlatforms, String(type)), `不支持的通知目标: ${String(type)}`);
    needs(typeof enabled === "boolean", "notificationTargets.enabled 必须是 boolean");
    needs(
      ["always", "success", "error"].includes(trigger as string),
      `非法的 notificationTargets.trigger: ${String(trigger)}`,
    );
    needs(isWritten(botId), "notificationTargets.botId 必填");
    needs(isWritten(chatId), "notificationTargets.chatId 必填");
  }
}

export function registerAutomationHandlers(messages: PageMessages, parts: HandlerParts): void {
  const { service, runAutomationNow, deleteAutomation, recommendations, coreGeneration, listChats } = parts;
  const { automationsElsewhere } = parts;
  // Returns the id narrowed to a string but not trimmed.
  const checkedId = (id: unknown) => {
    needs(isWritten(id), "id 必填");
    return id;
  };

  messages.handle("automation:list", () => service.listAutomations());
  messages.handle("automation:create", (_, given) => {
    const input = windowInput(given, true);
    // A page cannot create a single run, though it can update one that exists.
    needs(input.scheduleType !== "once", "非法的 scheduleType: once");
    assertSchedule(input, "page");
    assertBindable(input);
    return service.createAutomation(input as unknown as AutomationCreateInput);
  });
  messages.handle("automation:update", (_, given) => {
    const id = checkedId(isRecord(given) ? given.id : undefined);
    const input = windowInput(given, false);
    const stored = service.getAutomation(id);
    assertBindable(input, stored);
    // Judged against the stored state, so a time that has passed can be told from one newly set.
    // An unknown id skips this, and the update then answers null.
    if (stored) assertNotDue(stored, input, input.active === true && !stored.active);
    return service.updateAutomation({ ...input, id } as AutomationUpdate) ?? null;
  });
  messages.handle("automation:delete", (_, id) => deleteAutomation(checkedId(id)));
  messages.handle("automation:toggle", (_, id, active) => {
    needs(typeof active === "boolean", "active 必须是 boolean");
    const stored = service.getAutomation(checkedId(id));
    // No fields change here, so the stored schedule alone is judged. Switching off passes even
    // when the time of a single run is over.
    if (stored) assertNotDue(stored, {}, active && !stored.active);
    return service.updateAutomation({ id, active }) ?? null;
  });
  messages.handle("automation:run-now", (_, id) => runAutomationNow(checkedId(id)));

  /** Copies, queues and their repair belong to a Core. */
  messages.handle("automation:maintenance", (_, input) => {
    // Read once, so that the request is checked against the same generation that the answer names.
    const current = coreGeneration();
    const { operation } = readMaintenanceRequest(input, current);
    needs(operation === "feishu_destinations", "当前 Core 未连接，不能维护 Automation");
    return { result: listChats(), coreGeneration: current };
  });

  // The list is passed as a function, so refresh itself decides when to fetch it.
  messages.handle("recommendation:refresh", ({ window }) =>
    recommendations.refresh(() => automationsElsewhere(window) ?? service.listAutomations()),
  );
  messages.handle("recommendation:feedback", (_, input) => recommendations.respond(input));
}
