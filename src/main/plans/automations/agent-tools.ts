/** With these an agent keeps automations for its person, and an automation can look after itself. */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { shortened } from "@riziro/shared";
import { SCHEDULE_TYPES, toDayOfMonthList, toDayOfWeekList, toTimeOfDayList } from "@riziro/shared/automations";
import { messagingPlatforms } from "@riziro/shared/bots";
import type {
  Automation,
  AutomationNotificationTarget,
  AutomationStart,
  ChatPlace,
  RunInitiator,
} from "@riziro/shared/messages";
import { AGENT_RUNTIME_IDS, DEFAULT_AGENT_RUNTIME } from "@riziro/shared/sessions";
import { assertAhead, readTime, withWrittenTimes, WRITTEN_TIME } from "@riziro/shared/written-times";
import * as z from "zod";
import type { StoredAgentSession } from "../../workplace/sessions";
import { assertNotDue, assertSchedule, checkAutomationFields, checkTimeZone } from "./inputs";
import type { AutomationService } from "./service";

export interface AutomationToolTurn {
  sessionId: string;
  initiator: RunInitiator;
}

/**
 * Turn, session and currentAutomationId are fixed when the tools are created, so the tools have to
 * be made anew for another turn. The chat is a function instead, asked while a tool runs.
 */
interface AutomationToolPorts {
  service: AutomationService;
  runAutomationNow(id: string): Promise<AutomationStart>;
  deleteAutomation(id: string, isByItself: boolean): boolean;
  turn: AutomationToolTurn;
  session: StoredAgentSession | undefined;
  /** The chat that has asked for what the agent does now. Whoever is there looks at no screen of this computer. */
  orderedIn(): ChatPlace | undefined;
  /** The automation that this very turn is a run of. */
  currentAutomationId: string | undefined;
}

const server = "automation";
/** An agent that runs wild shall not order more than a person can look through. */
const MOST_AUTOMATIONS = 200;
/** Of each prompt in the list, which every agent reads before it creates an automation. */
const LISTED_PROMPT_CHARACTERS = 500;
const text = z.string();
/**
 * Lets an agent give one value or a list, such as "09:00" or ["09:00", "18:00"]. The create tool
 * turns both into lists before it stores them.
 */
const oneOrMore = <Value extends z.ZodType>(value: Value) => z.union([value, z.array(value)]);

/**
 * Shared by the create and update tools. The update tool makes the whole object partial, so
 * scheduleType is required for a new automation only.
 */
const schedule = {
  scheduleType: z
    .enum(SCHEDULE_TYPES)
    .describe("interval 固定间隔；once 在未来某一时刻运行一次；daily/weekly/monthly 按日历"),
  intervalMinutes: z.number().optional().describe("interval 的间隔分钟数"),
  timeZone: text.optional().describe("IANA 时区；省略即用户当前时区"),
  timeOfDay: oneOrMore(text).optional().describe("HH:MM，可多个"),
  dayOfWeek: oneOrMore(z.number()).optional().describe("0（周日）到 6"),
  dayOfMonth: oneOrMore(z.number()).optional().describe("1 到 31；短月落在最后一天"),
  scheduledAt: text.optional().describe(`once 的触发时间，如“${WRITTEN_TIME}”，须在将来`),
  maxRuns: z.number().optional().describe("运行这么多次后自动停用"),
};
const execution = {
  active: z.boolean().optional(),
  agentRuntime: z.enum(AGENT_RUNTIME_IDS).optional(),
  sessionMode: z.enum(["daily", "reuse"]).optional().describe("daily 每天一个新会话；reuse 一直用同一个"),
  presetId: text.optional(),
  boundSessionId: text.optional().describe("固定在这个已有会话里运行"),
};

/**
 * Names each field it lets through, so a new field of Automation stays unseen by agents until it
 * is added here. Channel, model and notification targets are among those that are not shown. A
 * missing runtime or failure count is given as its default, so the agent need not tell "absent"
 * from "zero".
 */
function viewOf(automation: Automation, withHistory = true) {
  const { id, name, active, scheduleType, intervalMinutes, timeOfDay, timeZone, dayOfWeek, dayOfMonth } = automation;
  const {
    scheduledAt,
    maxRuns,
    runCount,
    agentRuntime = DEFAULT_AGENT_RUNTIME,
    completedAt,
    sessionMode,
    presetId,
  } = automation;
  const { workspaceId, sourceSessionId, boundSessionId, dispatchBlockReason, lastSessionId, createdAt } = automation;
  const { updatedAt, nextRunAt, lastRunAt, consecutiveFailures = 0, prompt, runHistory } = automation;
  return {
    id,
    name,
    active,
    scheduleType,
    intervalMinutes,
    timeOfDay,
    timeZone,
    dayOfWeek,
    dayOfMonth,
    scheduledAt,
    maxRuns,
    runCount,
    agentRuntime,
    completedAt,
    sessionMode,
    presetId,
    workspaceId,
    sourceSessionId,
    boundSessionId,
    dispatchBlockReason,
    lastSessionId,
    createdAt,
    updatedAt,
    nextRunAt,
    lastRunAt,
    consecutiveFailures,
    prompt,
    ...(withHistory && { runHistory }),
  };
}

/** In the automation's own zone, as its `timeOfDay` is. */
const toolView = (automation: Automation, withHistory?: boolean) =>
  withWrittenTimes(viewOf(automation, withHistory), { zone: automation.timeZone });

/**
 * Reads a written time in the given zone: "2026-05-07 09:00" in Asia/Tokyo is midnight UTC of that
 * day. A date without a time of day is refused, and undefined stays undefined, so an update can
 * leave the time out.
 */
const momentOf = (written: string | undefined, zone: string | undefined) =>
  written === undefined ? undefined : readTime(written, { zone, dateAlone: "refused" });

/**
 * The mark at the end tells the agent that the text is cut and where to get the rest, so it does
 * not take the shortened prompt for the whole one.
 */
const listed = (prompt: string) => shortened(prompt, LISTED_PROMPT_CHARACTERS, "…（全文用 get_automation 读取）");

/**
 * Everything the tools share for the turn is worked out here once, and the tools below close over
 * it. Errors are thrown with a text that the agent can act on.
 */
export function createAutomationTools(ports: AutomationToolPorts): AgentTool[] {
  const { service, runAutomationNow, deleteAutomation, turn, session, orderedIn, currentAutomationId } = ports;
  // Either sign is enough, the initiator or a known current automation; create_automation refuses
  // on this.
  const isAutomatic = turn.initiator === "automation" || currentAutomationId !== undefined;
  const author = { type: "agent", id: turn.sessionId };
  /** What another project brought along, and nobody has set up here, are a stranger's words. */
  const isForeign = ({ channelId, workspaceId }: Automation) => !channelId && workspaceId !== session?.workspaceId;

  // A blank id counts as none. Inside a run the automation's own id then takes its place; outside
  // one there is nothing to fall back on, and it throws.
  function idOf(given: string | undefined): string {
    const id = given?.trim() || currentAutomationId;
    if (!id) throw new Error("id 必填；只有定时任务自动执行中才可以省略 id");
    return id;
  }
  // Turns a missing record into an error that names the id, both for lookups and for an update
  // that comes back with nothing.
  function known(automation: Automation | undefined, id: string): Automation {
    if (!automation) throw new Error(`定时任务不存在: ${id}`);
    return automation;
  }
  // Gets the raw input, so the id may be absent or of another type, hence String(). Where no
  // automation is found the result is undefined rather than an error; the tool's own run reports
  // the unknown id.
  const quotedNameOf = ({ id }: Readonly<Record<string, unknown>>) => {
    const { name } = service.getAutomation(String(id ?? currentAutomationId)) ?? {};
    return name && `「${name}」`;
  };
  /** For whoever asks from a chat, and sees no screen of this computer. */
  function reportsOf({ notificationTargets = [] }: Automation): { reports?: string } {
    // Without a chat the result is an empty object, which adds nothing when it is spread into an
    // answer.
    const chat = orderedIn();
    if (!chat) return {};
    // A target counts only when it is enabled and both bot and chat agree; the same chat id under
    // another bot is another place.
    const isHere = notificationTargets.some(({ enabled, botId, chatId }) => {
      return enabled && botId === chat.botId && chatId === chat.chatId;
    });
    const place = `用户提出要求的这个${messagingPlatforms[chat.platform]}聊天`;
    return {
      reports: isHere
        ? `每次执行的结果会自动发到${place}，任务里不需要再安排发送。`
        : `执行结果不会发到${place}，请告诉用户：在电脑上的任务设置里可以选择“结果发到聊天”，或者在这里新建一个任务。`,
    };
  }
  // For values that are required or have been given: blank text throws, and the rest is stored
  // trimmed.
  function written(name: string, value: string): string {
    if (!value.trim()) throw new Error(`${name} 不能为空`);
    return value.trim();
  }

  return [
    defineAgentTool({
      server,
      name: "list_automations",
      effect: "reads",
      description:
        "列出 Riziro 持久化定时任务。用于查看已有长期反复任务、判断是否需要新建任务、检查运行状态和最近失败情况。",
      input: () => z.object({ active: z.boolean().optional(), includeHistory: z.boolean().optional() }),
      // Leaving active out matches both states, since undefined is in the array for each
      // automation; true matches [undefined, true] but not [undefined, false]. The prompt is cut
      // on a copy, so the stored one stays whole. Run history is left out unless asked for, which
      // keeps the list short.
      run: async ({ active, includeHistory = false }) =>
        jsonOutcome({
          automations: service
            .listAutomations()
            .filter((automation) => !isForeign(automation) && [undefined, automation.active].includes(active))
            .map((automation) => toolView({ ...automation, prompt: listed(automation.prompt) }, includeHistory)),
        }),
    }),
    defineAgentTool({
      server,
      name: "get_automation",
      effect: "reads",
      description:
        "读取单个 Riziro 定时任务详情和运行记录。定时任务自动执行中可以省略 id 来读取当前任务，用于自检和自迭代。",
      input: () => z.object({ id: text.optional() }),
      async run({ id: given }) {
        const id = idOf(given);
        // No second argument is given to toolView, and the undefined that it passes on makes
        // viewOf use its default, so the run history is included. The prompt is whole here, unlike
        // in the list.
        return jsonOutcome({ automation: toolView(known(service.getAutomation(id), id)) });
      },
    }),
    defineAgentTool({
      server,
      name: "create_automation",
      effect: "schedules",
      description: [
        "创建 Riziro 持久化定时任务。",
        "适合有长期价值、无人值守的工作：长期反复任务（interval、daily、weekly、monthly），未来某一时刻的延迟单次执行（once 加 scheduledAt），以及限定次数的任务（maxRuns）。",
        "单纯的提醒或闹钟、需要用户当场判断的事、现在就该做完的事，不要建成定时任务。",
      ].join(""),
      input: () => z.object({ name: text, prompt: text, ...schedule, ...execution }),
      async run({ scheduledAt, ...given }) {
        // Comes before all other checks: a run that could create automations might multiply itself
        // with each execution.
        if (isAutomatic) {
          throw new Error("当前是定时任务自动执行，禁止递归创建新的定时任务；请改用 update_automation 调整当前任务");
        }
        // Counts everything stored, also inactive automations and those that the list hides as
        // foreign. With 199 one more can be created, with 200 none.
        if (service.listAutomations().length >= MOST_AUTOMATIONS) {
          throw new Error(`已有 ${MOST_AUTOMATIONS} 个定时任务，不能再创建；请修改已有任务，或先请用户清理`);
        }
        // Has to come before momentOf, which reads the written time in this very zone.
        checkTimeZone(given.timeZone);
        const input = { ...given, scheduledAt: momentOf(scheduledAt, given.timeZone) };
        checkAutomationFields(input);
        assertSchedule(input, "agent");
        // By now a once is expected to have a time, hence the "!"; so this has to stay behind
        // assertSchedule. A moment that has already passed is refused, because the automation
        // would start at once.
        if (input.scheduleType === "once") assertAhead("触发时间", input.scheduledAt!);
        const chat = orderedIn();
        // The raw input is spread first, so the trimmed, defaulted and listed values below replace
        // it. Channel, model and workspace come from the session, as the agent cannot choose them.
        // The runtime is the one given, else the session's, else the default. The session's
        // presetReference is taken over only when the agent names no preset of its own, since it
        // would not belong to another preset.
        const automation = service.createAutomation({
          ...input,
          notificationTargets: chat && [reportTo(chat)],
          name: written("name", input.name),
          prompt: written("prompt", input.prompt),
          intervalMinutes: input.intervalMinutes ?? 10,
          timeOfDay: toTimeOfDayList(input.timeOfDay),
          dayOfWeek: toDayOfWeekList(input.dayOfWeek),
          dayOfMonth: toDayOfMonthList(input.dayOfMonth),
          agentRuntime: input.agentRuntime ?? session?.agentRuntime ?? DEFAULT_AGENT_RUNTIME,
          channelId: session?.channelId ?? undefined,
          modelId: session?.modelId ?? undefined,
          workspaceId: session?.workspaceId ?? undefined,
          presetId: input.presetId ?? session?.presetId ?? undefined,
          presetReference: input.presetId === undefined ? (session?.presetReference ?? undefined) : undefined,
          sourceSessionId: turn.sessionId,
          promptAuthor: author,
        });
        return { ...jsonOutcome({ automation: toolView(automation), ...reportsOf(automation) }), left: automation };
      },
    }),
    defineAgentTool({
      server,
      name: "update_automation",
      subjectOf: quotedNameOf,
      effect: "schedules",
      description:
        "修改 Riziro 定时任务，包括名称、执行提示词、频率和启用状态。定时任务自动执行中可以省略 id 来修改当前任务。",
      input: () =>
        z
          .object({ id: text.optional(), name: text.optional(), prompt: text.optional(), ...schedule, ...execution })
          .partial(),
      // Name, prompt and time are taken out of the rest because each needs its own treatment
      // before it may reach the service.
      async run({ id: given, name, prompt, scheduledAt, ...others }) {
        const id = idOf(given);
        checkTimeZone(others.timeZone);
        const before = known(service.getAutomation(id), id);
        // A new zone wins, else the stored one applies. If the automation is kept in Asia/Tokyo
        // and only "2026-05-07 09:00" is given, that means nine o'clock in Tokyo.
        const fields = { ...others, scheduledAt: momentOf(scheduledAt, others.timeZone ?? before.timeZone) };
        checkAutomationFields(fields);
        // A time that is already stored will do, so only a change to once with no time on either
        // side is refused.
        if (fields.scheduleType === "once" && !fields.scheduledAt && !before.scheduledAt) {
          throw new Error("scheduleType 改为 once 时必须提供 scheduledAt（触发时间）");
        }
        // The last argument is true only for a switch from off to on. An active: true for an
        // automation that is already on is not treated as switching it on.
        assertNotDue(before, fields, fields.active === true && !before.active);
        // Name and prompt are added only when given, so leaving them out does not count as a blank
        // value. The author changes along with the prompt; a mere new name leaves the earlier
        // author in place.
        const automation = service.updateAutomation({
          ...fields,
          id,
          ...(name !== undefined && { name: written("name", name) }),
          ...(prompt !== undefined && { prompt: written("prompt", prompt), promptAuthor: author }),
        });
        const changed = known(automation, id);
        return { ...jsonOutcome({ automation: toolView(changed), ...reportsOf(changed) }), left: changed };
      },
    }),
    defineAgentTool({
      server,
      name: "delete_automation",
      subjectOf: quotedNameOf,
      effect: "deletes",
      description: "删除 Riziro 定时任务。只在用户明确要求删除，或任务已经长期无价值且用户确认后使用。",
      // The id is required here, also inside a run: an automation does not delete itself by
      // leaving it out.
      input: () => z.object({ id: text }),
      async run({ id }) {
        // Read before the deletion, because afterwards there is no record left to take the name
        // from.
        const name = service.getAutomation(id.trim())?.name;
        // The second argument says whether the running automation deletes itself. Both uses of the
        // id are trimmed, so spaces around it do not hide that case.
        const deleted = deleteAutomation(written("id", id), id.trim() === currentAutomationId);
        return { ...jsonOutcome({ deleted }), left: deleted ? { name } : undefined };
      },
    }),
    defineAgentTool({
      server,
      name: "run_automation_now",
      subjectOf: quotedNameOf,
      effect: "schedules",
      description:
        "立即运行 Riziro 定时任务。用于用户要求马上验证，或修改任务后需要试跑一次。定时任务自动执行中不要调用自己触发重入。",
      input: () => z.object({ id: text.optional() }),
      async run({ id: given }) {
        const id = idOf(given);
        // Checked after idOf, so leaving the id out inside a run is caught as well, since it
        // resolves to the running automation.
        if (id === currentAutomationId) throw new Error("当前任务正在自动执行，不能立即运行自身");
        // Looked up before the start, so an unknown id ends in an error and starts nothing.
        const automation = known(service.getAutomation(id), id);
        const start = await runAutomationNow(id);
        const left = { name: automation.name };
        if (start === "running")
          return { ...jsonOutcome({ started: false, id, reason: "它正在运行，结束后会再运行一次" }), left };
        // After "running" has been dealt with, anything other than "begun" is told as waiting for
        // a busy session. The reason is added only then, so started: true comes without one.
        const isBegun = start === "begun";
        const reason = "它的会话正忙，空闲后会自动开始";
        const told = { started: isBegun, id, ...(!isBegun && { reason }), ...reportsOf(automation) };
        return { ...jsonOutcome(told), left };
      },
    }),
  ];
}

/**
 * Makes the chat that ordered an automation its first target. It is enabled from the start, which
 * is what lets reportsOf recognise the chat in the new automation.
 */
const reportTo = ({ platform: type, botId, chatId }: ChatPlace): AutomationNotificationTarget => ({
  type,
  botId,
  chatId,
  enabled: true,
  trigger: "always",
});
