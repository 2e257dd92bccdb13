/** Agent sessions and presets of the workspaces that the person has allowed. Messages are not among what a plugin sees. */
import { randomUUID } from "node:crypto";
import type { StoredAgentSession } from "@riziro/storage/sessions";
import { messageOf } from "@riziro/shared";
import type { AgentPreset } from "@riziro/shared/messages";
import type { PluginPreset, PluginSessionSummary } from "@riziro/shared/plugins";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import * as z from "zod";
import type { SharedSessions } from "../../core";
import { change, id, runtime } from "./inputs";
import type { OperationCall, OperationFamily } from "./operation";
import type { Person } from "./person";
import { failedBecause, PluginHostError } from "./plugin-host-error";
import { numberOf, scopesOf } from "./workspace";

export interface SessionPorts {
  sessions: Pick<SharedSessions, "listSessions" | "getSession" | "createSession" | "chooseModel" | "renameSession">;
  presets: {
    /** Those that sessions of the workspace can have. */
    usableIn(workspaceId: string): readonly AgentPreset[];
    /**
     * Takes the revision that the page saw and answers with the one after the change, which goes
     * back to the page.
     */
    choose(
      sessionId: string,
      preset: AgentPreset,
      expectedRevision: number,
    ): Promise<Pick<StoredAgentSession, "revision">>;
  };
  /** Says which sessions are at work, and whose agents wait for the person. */
  activity(): Promise<(sessionId: string) => "running" | "waiting" | undefined>;
  canUseModel(session: StoredAgentSession, modelId: string): boolean;
  stop(sessionId: string): Promise<unknown>;
  person: Pick<Person, "confirm">;
}

/**
 * Unfolds into eight full names, such as `sessions.presets.get`. `changing` hands one of them to
 * `confirm`, where it becomes part of what a yes is remembered for.
 */
type Names =
  | `sessions.${"list" | "get" | "create" | "configure" | "cancel"}`
  | `sessions.presets.${"list" | "get"}`
  | "sessions.preset.request";

const inWorkspace = { workspaceId: id };
const inSession = { workspaceId: id, sessionId: id };
const title = z.string().max(500);

export function sessionOperations(ports: SessionPorts): OperationFamily<Names> {
  const { sessions, presets, person } = ports;

  async function summariesOf(list: readonly StoredAgentSession[]): Promise<PluginSessionSummary[]> {
    // Asked once for the whole list, so that the states in one answer come from the same moment. A
    // state from here goes before whatever the stored session says about itself.
    const stateOf = await ports.activity();
    return list.map((session) => ({
      sessionId: session.id,
      workspaceId: session.workspaceId!,
      title: session.title.slice(0, 500),
      status: stateOf(session.id) ?? restingStatusOf(session),
      runtime: normalizeAgentRuntime(session.agentRuntime),
      presetId: session.presetReference?.presetId ?? session.presetId ?? null,
      createdAt: session.createdAt,
      updatedAt: session.updatedAt,
      revision: session.revision ?? 0,
    }));
  }
  const summaryOf = async (session: StoredAgentSession) => (await summariesOf([session]))[0]!;
  const sessionsOf = (workspaceId: string) =>
    sessions.listSessions().filter((each) => each.workspaceId === workspaceId);
  /** The session only changes with what is in it, and their list only when one comes or goes. */
  const revisionOf = (list: readonly StoredAgentSession[]) =>
    numberOf(
      list
        .map((each) => each.id)
        .sort()
        .join(),
    );

  // A session of another workspace fails with the same words as one that does not exist, so a page
  // cannot find out that it is there. Callers that wait for something call this again, because the
  // session may have gone meanwhile.
  function find(call: OperationCall, { workspaceId, sessionId }: { workspaceId: string; sessionId: string }) {
    scopesOf(call, workspaceId);
    const session = sessions.getSession(sessionId);
    if (session?.workspaceId !== workspaceId) throw failedBecause("会话不存在");
    return session;
  }

  type Seen = Parameters<typeof find>[1] & { expectedRevision: number };
  // A session without a revision counts as 0, as it does in the summaries, so a page can send back
  // what it was given. If it saw 3 and the session is now at 4, it has to read again.
  function assertAsSeen(call: OperationCall, input: Seen): StoredAgentSession {
    const session = find(call, input);
    if ((session.revision ?? 0) !== input.expectedRevision) throw failedBecause("会话已有变化，请重新读取");
    return session;
  }

  /** Asks the person about a change of one session that is as the page has seen it. */
  async function changing<Result>(
    call: OperationCall,
    operation: Names,
    input: Seen & { confirmationId: string },
    deed: string,
    make: () => Promise<Result>,
    { always, look = assertAsSeen }: { always?: string; look?: typeof assertAsSeen } = {},
  ): Promise<Awaited<Result>> {
    // Runs before the question, so that nobody is asked about a change that is already out of
    // date. It also gives the title that the question shows.
    const session = look(call, input);
    // The input brings the workspaceId along. With `always`, the lasting yes therefore covers this
    // operation for the other sessions of the workspace too, not just for this one.
    await person.confirm(call, operation, {
      ...input,
      deed: `${deed}（会话「${session.title}」）`,
      ...(always && { always }),
    });
    call.signal.throwIfAborted();
    // The session may have been removed while the person was thinking. The revision is not
    // compared here: a `make` that depends on it has to see to that itself.
    find(call, input);
    try {
      // Without `await` the promise would leave the block before it fails, and the catch would
      // miss the rejection.
      return await make();
    } catch (error) {
      // `failureOf` strips the message from other errors, so it is packed into the details here
      // for the page to see.
      throw error instanceof PluginHostError ? error : failedBecause(messageOf(error));
    }
  }

  return {
    "sessions.presets.list": {
      permission: "presets.read",
      input: z.object(inWorkspace),
      run({ workspaceId }, call) {
        scopesOf(call, workspaceId);
        return presets.usableIn(workspaceId).map(presetOf);
      },
    },
    "sessions.presets.get": {
      permission: "presets.read",
      input: z.object({ ...inWorkspace, presetId: id }),
      run({ workspaceId, presetId }, call) {
        scopesOf(call, workspaceId);
        return presetOf(presetNamed(workspaceId, presetId));
      },
    },
    "sessions.list": {
      permission: "sessions.read",
      input: z.object(inWorkspace),
      async run({ workspaceId }, call) {
        scopesOf(call, workspaceId);
        // The revision and the items come from the same list, so they fit together even if a
        // session is added while the activity is awaited.
        const list = sessionsOf(workspaceId);
        return { revision: revisionOf(list), items: await summariesOf(list) };
      },
    },
    "sessions.get": {
      permission: "sessions.read",
      input: z.object(inSession),
      run: (input, call) => summaryOf(find(call, input)),
    },
    "sessions.create": {
      permission: "sessions.create",
      asksPerson: true,
      input: z.object({
        ...inWorkspace,
        presetId: id.optional(),
        title: title.optional(),
        runtime: runtime.optional(),
        ...change,
      }),
      async run({ workspaceId, presetId, title, runtime, ...seen }, call) {
        scopesOf(call, workspaceId);
        const preset = presetId ? presetNamed(workspaceId, presetId) : undefined;
        // Hides the outer function of the same name: this one compares the list of sessions and
        // not one session. If the page saw a and b and c has come since, it is refused, while a
        // new title for a changes nothing. It runs before the question and again after it, since
        // the answer can take long.
        const assertAsSeen = () => {
          if (revisionOf(sessionsOf(workspaceId)) !== seen.expectedRevision) {
            throw failedBecause("会话列表已有变化，请重新读取");
          }
        };
        assertAsSeen();
        const deed = `新建 Agent 会话${title ? `「${title}」` : ""}${preset ? `，预设是「${preset.name}」` : ""}`;
        await person.confirm(call, "sessions.create", { ...seen, deed });
        call.signal.throwIfAborted();
        assertAsSeen();
        const agentRuntime = runtime === undefined ? undefined : normalizeAgentRuntime(runtime);
        return summaryOf(await sessions.createSession({ workspaceId, presetId, title, agentRuntime }));
      },
    },
    "sessions.configure": {
      permission: "sessions.configure",
      asksPerson: true,
      input: z.object({ ...inSession, title: title.optional(), modelId: id.optional(), ...change }),
      async run({ title, modelId, ...input }, call) {
        const session = find(call, input);
        // Settled before the question, so that the person is not asked for a model that the
        // session cannot use.
        if (modelId && !ports.canUseModel(session, modelId)) throw failedBecause("会话的渠道没有启用这个模型");
        // The title is compared with undefined because an empty one is still a title that was
        // sent. A title 甲 and a model m give 把会话改名为「甲」，把模型换成 m.
        const deeds = [title !== undefined && `把会话改名为「${title}」`, modelId && `把模型换成 ${modelId}`];
        async function configure(): Promise<PluginSessionSummary> {
          // Somebody may have changed it while the person was asked.
          const { id, channelId } = assertAsSeen(call, input);
          // Both steps follow a single check. A second one between them would refuse the rename if
          // choosing the model had raised the revision.
          if (modelId) await sessions.chooseModel(id, channelId!, modelId);
          if (title !== undefined) await sessions.renameSession(id, title);
          // Read again, so that the summary carries the title and revision after the change.
          return summaryOf(find(call, input));
        }
        const deed = deeds.filter(Boolean).join("，");
        return changing(call, "sessions.configure", input, deed, configure, { always: "更改会话的名称和模型" });
      },
    },
    "sessions.preset.request": {
      permission: "presets.switch",
      asksPerson: true,
      input: z.object({ ...inSession, presetId: id, ...change }),
      async run({ presetId, ...input }, call) {
        const preset = presetNamed(input.workspaceId, presetId);
        // No `always` is passed, so a yes holds for one confirmationId and another switch is asked
        // about again.
        return changing(call, "sessions.preset.request", input, `把预设换成「${preset.name}」`, async () => {
          const { expectedRevision, sessionId } = input;
          // `changing` has not compared the revision since the question, so the expected one goes
          // along with the change.
          const { revision = 0 } = await presets.choose(sessionId, preset, expectedRevision);
          // The same id goes into the log and to the page, so that the two can be matched.
          const auditEventId = randomUUID();
          console.info(`[插件] ${call.plugin.manifest.id} 更换预设: ${sessionId} → ${presetId} (${auditEventId})`);
          return { sessionId, presetId, effectiveFrom: "next_turn" as const, revision, auditEventId };
        });
      },
    },
    "sessions.cancel": {
      permission: "sessions.control",
      asksPerson: true,
      input: z.object({ ...inSession, ...change }),
      async run(input, call) {
        // Waiting for the person counts as being at work, like running. This is read once, before
        // the question, and decides which check `changing` makes.
        const isAtWork = (await ports.activity())(input.sessionId) !== undefined;
        async function cancel(): Promise<PluginSessionSummary> {
          await ports.stop(input.sessionId);
          return summaryOf(find(call, input));
        }
        // The turn changes the record too, and that must keep nobody from stopping it.
        const look = isAtWork ? find : assertAsSeen;
        // For a session at work the expected revision is ignored: if the page saw 4 and the turn
        // has brought it to 6, it can still be stopped. A resting session must be at exactly the
        // revision that was seen.
        return changing(call, "sessions.cancel", input, "停止 Agent 的运行", cancel, { look });
      },
    },
  };

  // Searches only what the workspace can use, so a disabled preset fails like an unknown one.
  // `sessions.create` and `sessions.preset.request` call it before the question, which needs the
  // name.
  function presetNamed(workspaceId: string, presetId: string): AgentPreset {
    const preset = presets.usableIn(workspaceId).find((each) => each.id === presetId);
    if (!preset) throw failedBecause("预设不存在或未启用");
    return preset;
  }
}

const presetOf = ({ id, name, description }: AgentPreset): PluginPreset => ({
  presetId: id,
  name,
  ...(description && { description }),
});

/**
 * Used only when the session is neither running nor waiting. The order decides when several marks
 * are set: one that was stopped by the user and also has an interrupt reason is cancelled, not
 * failed.
 */
function restingStatusOf(session: StoredAgentSession): PluginSessionSummary["status"] {
  if (session.draft) return "draft";
  if (session.stoppedByUser) return "cancelled";
  if (session.lastInterruptReason) return "failed";
  return session.completedButUnconfirmed ? "completed" : "idle";
}
