/** Gathers what a runtime needs for a turn, the same for all runtimes. */
import path from "node:path";
import type { AgentQueryRequest, CanUseTool } from "@riziro/agent-core/contract";
import { paragraphs } from "@riziro/agent-core/markup";
import { isProjectThere } from "@riziro/storage/workspaces";
import { subagentModelFor } from "@riziro/shared/models";
import { disabledToolNames } from "@riziro/shared/presets";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";
import type { TurnPrompts } from "../../agent-setup";
import type { RunGuard } from "../../approvals";
import type { TurnProcesses } from "../../processes";
import { resolveChannelRunCredentials } from "../credentials";
import { askCompanions } from "../companions";
import type { RunsPorts } from "../ports";
import { promptTextFor, writtenMessageOf } from "../request/run-request";
import { withTaskOrigin } from "../request/task-context";
import type { RunContext } from "./admission";
import type { createLeftOutside } from "./left-outside";
import { keepingLongAnswers } from "./long-answers";
import type { Meter } from "./spending";

export interface PreparedProviderQuery {
  /** What all attempts of the turn have in common. */
  query: Omit<AgentQueryRequest, "prompt" | "resume" | "abortSignal" | `on${string}`>;
  /**
   * The same object that query draws on for promptsFor, its skills and its instructions, so the
   * two belong together and must not be mixed between turns.
   */
  prompts: TurnPrompts;
}

interface TurnParts {
  guard: RunGuard;
  processes: TurnProcesses;
  meter: Meter;
  /**
   * Only the half that wraps tools. Its notes reach the log through withNotes of the same
   * instance, since both share one map.
   */
  leftOutside: Pick<ReturnType<typeof createLeftOutside>, "noting">;
}

/**
 * The steps build on each other: the prompts need the shell path from the execution environment,
 * the processes need that environment and the credentials, and the guard needs the finished tools.
 * Whatever rejects on the way, such as the credentials, ends the preparation before the guard has
 * been offered anything.
 */
export async function prepareProviderQuery(
  ports: RunsPorts,
  { request, context, session, runtime, channel, policy, folders }: RunContext,
  { guard, processes, meter, leftOutside }: TurnParts,
): Promise<PreparedProviderQuery> {
  const credentials = await resolveChannelRunCredentials(ports.channels, channel, runtime);
  const { cwd, storageDir, workspace, workspaceStorage, plansDir, stateDirectories } = folders;
  const executionEnv = await ports.executionEnv({
    sessionId: session.id,
    cwd,
    needsShell: AGENT_RUNTIMES[runtime].needsShell,
    proxy: await ports.channels.proxyInForce(),
  });
  const { directories, files } = ports.attachedTo(session.id);
  // The session's own directories come first, and one that the request names again is listed once:
  // a, b and then b, c give a, b, c.
  const additionalDirectories = [...new Set([...directories, ...(request.additionalDirectories ?? [])])];
  const prompts = await ports.prompts.forTurn({
    session,
    workspace: { name: workspace.name, slug: workspace.slug, storage: workspaceStorage },
    runtime,
    policy,
    initiator: request.initiator ?? "external",
    cwd,
    storageDir,
    planDirectory: plansDir,
    // A function, not a value: the guard's mode is read when this is called, not fixed while the
    // turn is prepared.
    isPlanning: () => guard.permissionMode() === "plan",
    additionalDirectories,
    attachedFiles: files,
    shellPath: executionEnv.shellPath,
    modelId: request.modelId ?? "",
    subagentModel: subagentModelFor(request.modelId ?? "", channel.models),
    userMessage: writtenMessageOf(request),
    message: withTaskOrigin(promptTextFor(request), context),
    messageUuid: request.uuid,
    toolServers: ports.toolServers,
    describeSurroundings: () =>
      paragraphs(
        ...askCompanions(ports.companions, (companion) => companion.describeSurroundings?.(session.id, policy)),
      ),
    // Nothing is taken here yet. The processes and companions give up their news only when this is
    // called, and a companion that has none adds nothing to the list.
    takeNews: () =>
      ports.sessions.news.take(
        session.id,
        request.uuid,
        ...processes.takeNews(),
        ...askCompanions(ports.companions, (companion) => companion.takeNews?.(session.id)).flatMap(
          (news) => news ?? [],
        ),
      ),
    mentionedSkills: request.mentionedSkills,
    mentionedMcpServers: request.mentionedMcpServers,
    mentionedSessionIds: request.mentionedSessionIds,
  });
  const ofProcesses = processes.forQuery({ cwd, executionEnv, credentials });
  // The order of the wrappers matters. The inner one takes the left field off the outcome and
  // remembers it, then the outer one cuts the text that is too long. Tools of the prompts and of
  // the processes are treated alike.
  const tools = [...prompts.tools, ...ofProcesses.tools].map((tool) =>
    keepingLongAnswers(leftOutside.noting(tool), path.join(stateDirectories.session, "tool-results")),
  );
  // The guard gets the very list that the query carries below, wrappers included.
  guard.offer(tools, executionEnv.env);

  // In the query, ofProcesses is spread before tools is set. The other way round, its own
  // unwrapped tools would replace the full list. The reasoning level is the first one set, from
  // the session down to the default.
  return {
    prompts,
    query: {
      sessionId: session.id,
      model: request.modelId,
      context1m: channel.models.find(({ id }) => id === request.modelId)?.context1m,
      credentials: { ...credentials, isFastMode: session.codexFastMode },
      reasoningLevel: session.agentEffort ?? session.openAIThinkingLevel ?? policy.effort ?? ports.defaultEffort(),
      allowance: meter.allowance,
      cwd,
      additionalDirectories,
      executionEnv,
      ...ofProcesses,
      stateDirectories,
      promptsFor: prompts.promptsFor,
      tools,
      skills: prompts.skills,
      disallowedTools: disabledToolNames(policy),
      canUseTool: request.withoutTools
        ? onlyInWords
        : prompts.instructions.before(whileProjectIsThere(workspace.rootPath, guard.canUseTool)),
      takeInstructions: prompts.instructions.takePendingInstructions,
      permissionMode: guard.permissionMode,
    },
  };
}

/** The tools are there all the same: without them a provider would have to read the whole session anew. */
const onlyInWords: CanUseTool = async () => ({ behavior: "deny", message: "这一次只用文字回答，不调用工具" });

/** Tools make the folders that they miss. An empty one would pass for the project, and get the rest of its log. */
function whileProjectIsThere(rootPath: string | undefined, canUseTool: CanUseTool): CanUseTool {
  // Without a root path there is no folder to miss, so the guard's function is passed on
  // unchanged.
  if (!rootPath) return canUseTool;
  const message = `项目文件夹已被移走或删除: ${rootPath}。请就此停下，并请用户重新定位项目。`;
  return async (...call) => {
    // Nobody is asked in vain, and no other advice is given, such as to create the folder.
    if (!isProjectThere(rootPath)) return { behavior: "deny", message };
    // A denial stands as it is. Only a permission is checked again: if the folder was there at the
    // call but gone when the answer came, the tool is refused after all.
    const decision = await canUseTool(...call);
    // The person may have taken long to answer.
    return decision.behavior === "deny" || isProjectThere(rootPath) ? decision : { behavior: "deny", message };
  };
}
