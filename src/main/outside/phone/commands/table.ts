/**
 * What a phone can do, once it has proven itself: each row names the fields of its command and gives the data of its
 * answer. The rules are the host's own, the same as for its windows; a refusal is thrown in words for the person.
 */
import { randomUUID } from "node:crypto";
import { checkedTitle } from "@riziro/shared/conversations";
import type { PersonAnswer, RequestKind } from "@riziro/shared/messages";
import { byKind, permissionChoices, PLAN_CHOICES } from "@riziro/shared/permissions";
import { usableModels } from "@riziro/shared/providers";
import { optional } from "@riziro/shared/schemas";
import { normalizeAgentRuntime, type AgentSessionRecord } from "@riziro/shared/sessions";
import * as z from "zod";
import type { PhonePorts } from "../ports";
import { lightMessage } from "../messages/light-message";
import { channelItem, chooseModel } from "./channel-items";
import { readAsDataUrl, readAsText } from "./files";
import { createMessages } from "./messages";
import { createOnce } from "./once";
import { sessionItem } from "./session-item";

interface Command {
  fields: z.ZodType;
  /** The command's answer may hold a whole file. Elsewhere long texts are cut. */
  isWhole?: boolean;
  /** Without a session it is about the one that the phone has named last. */
  ofLastSession?: boolean;
  /** An agent works on because of it. */
  startsWork?: boolean;
  /** Refused when the session has changed since the phone saw `expectedRevision`. */
  changesSession?: boolean;
  /** But not while it runs: the turn changes the record too, and that must not keep a person from reining it in. */
  reinsIn?: boolean;
  run(fields: never): unknown;
}

const id = z.string().min(1).max(200);
const inSession = { sessionId: id };
const modelFields = { channelId: optional(id), modelId: optional(id) };
/** As `list_requests` and the events have it; `requestId` in the frame itself belongs to the command. */
const asked = { request: z.object({ ...inSession, requestId: id, runId: id }) };
const mostMessages = z.number().int().min(1).max(200);

/** As phones call what agents wait for, and all that can be said to it. */
const listNames: Readonly<Record<RequestKind, string>> = {
  permission: "permissions",
  question: "questions",
  plan: "plans",
};
const withChoices = byKind<object>({
  permission: (request) => ({ ...request, choices: permissionChoices(request) }),
  question: (request) => request,
  plan: (request) => ({ ...request, choices: PLAN_CHOICES }),
});

const command = <Fields>(
  row: Omit<Command, "fields" | "run"> & { fields: z.ZodType<Fields>; run(fields: Fields): unknown },
) => row as Command;

export function createCommandTable(ports: PhonePorts): Readonly<Record<string, Command>> {
  const { sessions, runs, person, goals, settings, listChannels } = ports;
  const once = createOnce();
  const messages = createMessages(ports, once);
  /** The same answer again is no second one: the phone has not heard that the first was taken. */
  const answerOnce = <Answer>(answer: Answer, give: (answer: Answer) => unknown) =>
    once(`answer ${JSON.stringify(answer)}`, () => give(answer));
  const item = (sessionId: string) => ({ session: sessionItem(known(sessionId), runs.isRunning(sessionId)) });
  /** The channels with which such a session can run. */
  const channelsFor = ({ agentRuntime }: Pick<AgentSessionRecord, "agentRuntime">) =>
    listChannels().filter((channel) => usableModels(channel, normalizeAgentRuntime(agentRuntime))?.length);
  /** What was said in a session goes to no provider that nobody has chosen for it. */
  function choiceFor(session: AgentSessionRecord, wanted: Parameters<typeof chooseModel>[1]) {
    const choice = chooseModel(channelsFor(session), wanted, session);
    if (!session.channelId || [session.channelId, wanted.channelId].includes(choice.channelId)) return choice;
    throw new Error("这个会话选用的渠道已停用或删除，请为它选择另一个渠道");
  }
  function known(sessionId: string) {
    const session = sessions.getSession(sessionId);
    if (!session) throw new Error("会话不存在");
    return session;
  }

  const reading = {
    list_workspaces: command({
      fields: z.object({}),
      run: () => ({
        workspaces: sessions
          .listWorkspaces()
          .filter(({ archived }) => !archived)
          .map(({ id, name, slug, rootPath }) => ({ id, name, slug, isProject: Boolean(rootPath) })),
      }),
    }),
    list_channels: command({
      fields: z.object({}),
      run: () => ({ channels: listChannels().map(channelItem) }),
    }),
    list_sessions: command({
      fields: z.object({
        includeArchived: optional(z.boolean()),
        workspaceId: optional(id),
        /** Only the ones that have changed last. */
        limit: optional(z.number().int().min(1)),
      }),
      run: ({ includeArchived, workspaceId, limit }) => ({
        sessions: sessions
          .listSessions(includeArchived)
          .filter((session) => !workspaceId || session.workspaceId === workspaceId)
          .sort((a, b) => (limit ? b.updatedAt - a.updatedAt : 0))
          .slice(0, limit)
          .map((session) => sessionItem(session, runs.isRunning(session.id))),
      }),
    }),
    get_session: command({ fields: z.object(inSession), run: ({ sessionId }) => item(sessionId) }),
    /** The end of its history, or what comes before the message with the number `before`. */
    get_messages: command({
      fields: z.object({ ...inSession, tail: optional(mostMessages), before: optional(z.number().int().min(0)) }),
      async run({ sessionId, tail = 50, before }) {
        const page = await sessions.readPage(known(sessionId).id, { tail, ...(before !== undefined && { before }) });
        return { ...page, messages: page.messages.map(lightMessage) };
      },
    }),
    /** One message with all that it holds, such as what a tool was to do and what came of it. */
    get_message: command({
      isWhole: true,
      fields: z.object({ ...inSession, uuid: id }),
      run: async ({ sessionId, uuid }) => ({ message: await messages.read(known(sessionId).id, uuid) }),
    }),
    /** All that agents wait for, with all that can be said to it. */
    list_requests: command({
      fields: z.object({ sessionId: optional(id) }),
      async run({ sessionId }) {
        const isMeant = (request: { sessionId: string }) => !sessionId || request.sessionId === sessionId;
        const requests = (await person.pendingRequests()).filter(isMeant);
        const lists = Object.entries(listNames).map(([kind, name]) => [
          name,
          requests.filter((request) => request.kind === kind).map(withChoices),
        ]);
        return { ...Object.fromEntries(lists), goals: (await goals.proposals()).filter(isMeant) };
      },
    }),
  };

  const running = {
    /** Sent again with the same `creationId`, it is still one session. */
    create_session: command({
      fields: z.object({
        creationId: optional(id),
        title: optional(z.string()),
        workspaceId: optional(id),
        presetId: optional(id),
        ...modelFields,
      }),
      run: async ({ creationId = randomUUID(), title, workspaceId, presetId, ...wanted }) => {
        const createdId = await once(`create ${creationId}`, async () => {
          const name = title?.trim() && checkedTitle(title);
          const { agentChannelId, agentModelId, agentRuntime } = settings.get();
          const usual = { channelId: agentChannelId, modelId: agentModelId };
          const { channelId, modelId } = chooseModel(channelsFor({ agentRuntime }), wanted, usual);
          const created = await sessions.createSession({
            workspaceId,
            presetId,
            channelId: channelId ?? undefined,
            modelId: modelId ?? undefined,
          });
          if (name) await sessions.renameSession(created.id, name);
          return created.id;
        });
        return item(createdId);
      },
    }),
    /** A running agent reads it next. Sent again with the same `messageId`, it is still one message. */
    send_message: command({
      startsWork: true,
      fields: z.object({
        ...inSession,
        text: z.string(),
        messageId: optional(id),
        ...modelFields,
        interrupt: optional(z.boolean()),
      }),
      async run({ sessionId, text, messageId = randomUUID(), interrupt = false, ...wanted }) {
        const session = known(sessionId);
        const { channelId, modelId } = wanted.channelId || wanted.modelId ? choiceFor(session, wanted) : session;
        // The message may have to wait, and the session's own model is the one that it has by then.
        const isOther = channelId !== session.channelId || modelId !== session.modelId;
        const request = {
          sessionId,
          userMessage: text,
          uuid: messageId,
          ...(isOther && channelId && { channelId }),
          ...(isOther && modelId && { modelId }),
        };
        await messages.send(request, interrupt);
        return { messageId };
      },
    }),
    stop_run: command({
      fields: z.object({ ...inSession, runId: optional(id) }),
      run: async ({ sessionId, runId }) => ({ outcome: await messages.stop(known(sessionId).id, runId) }),
    }),
    answer_permission: command({
      fields: z.object({ ...asked, behavior: z.enum(["allow", "deny"]), alwaysAllow: z.boolean().default(false) }),
      run: ({ request, ...answer }) => answerOnce({ kind: "permission", ...request, ...answer }, person.answer),
    }),
    /** By question, in the words of `answerToQuestion`. */
    answer_questions: command({
      fields: z.object({ ...asked, answers: z.record(z.string(), z.string()) }),
      run: ({ request, answers }) => answerOnce({ kind: "question", ...request, answers }, person.answer),
    }),
    answer_plan: command({
      fields: z.object({
        ...asked,
        action: z.enum(["approve_auto", "approve_edit", "deny", "feedback"]),
        feedback: z.string().optional(),
      }),
      run: ({ request, ...answer }) =>
        answerOnce({ kind: "plan", ...request, ...answer } as PersonAnswer, person.answer),
    }),
    /** Whether the agent's suggestion becomes the session's goal. */
    answer_goal: command({
      fields: z.object({ proposalId: id, accepted: z.boolean() }),
      run: (answer) =>
        answerOnce(answer, async ({ proposalId, accepted }) => {
          if (!(await goals.answerProposal(proposalId, accepted))) throw new Error("这条建议已经处理过了");
        }),
    }),
  };

  const changing = {
    update_session: command({
      changesSession: true,
      fields: z.object({
        ...inSession,
        ...modelFields,
        title: optional(z.string()),
        pinned: optional(z.boolean()),
        archived: optional(z.boolean()),
        completedButUnconfirmed: optional(z.literal(false)),
      }),
      async run({ sessionId, title, pinned, archived, completedButUnconfirmed, ...wanted }) {
        if (title !== undefined) await sessions.renameSession(sessionId, title);
        if (wanted.channelId || wanted.modelId) {
          const { channelId, modelId } = choiceFor(known(sessionId), wanted);
          if (!channelId || !modelId) throw new Error("没有可用的模型");
          await sessions.chooseModel(sessionId, channelId, modelId);
        }
        if (pinned !== undefined) await sessions.pinSession(sessionId, pinned);
        if (completedButUnconfirmed === false) await sessions.confirmDone(sessionId);
        if (archived !== undefined) await sessions.archiveSession(sessionId, archived);
        return item(sessionId);
      },
    }),
    set_permission_mode: command({
      changesSession: true,
      reinsIn: true,
      fields: z.object({ ...inSession, mode: z.enum(["auto", "bypassPermissions", "plan"]) }),
      async run({ sessionId, mode }) {
        await person.setPermissionMode(sessionId, mode);
        return item(sessionId);
      },
    }),
    set_effort: command({
      changesSession: true,
      fields: z.object({ ...inSession, level: z.string().nullish() }),
      async run({ sessionId, level }) {
        await person.setEffort(sessionId, level);
        return item(sessionId);
      },
    }),
    delete_session: command({
      changesSession: true,
      fields: z.object(inSession),
      run: async ({ sessionId }) => void (await sessions.deleteSession(sessionId)),
    }),
  };

  const access = { ...inSession, path: z.string().min(1) };
  const ofFiles = {
    resolve_and_read_file: command({
      ofLastSession: true,
      isWhole: true,
      fields: z.object(access),
      run: ({ sessionId, path }) => readAsText(ports.files, known(sessionId).id, path),
    }),
    read_file_as_data_url: command({
      ofLastSession: true,
      isWhole: true,
      fields: z.object(access),
      run: ({ sessionId, path }) => readAsDataUrl(ports.files, known(sessionId).id, path),
    }),
  };

  return { ...reading, ...running, ...changing, ...ofFiles };
}
