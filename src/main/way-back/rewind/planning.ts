/** Says what a rewind would do, and touches nothing. */
import { randomUUID } from "node:crypto";
import { runOf, type SDKMessage } from "@riziro/shared/agent-messages";
import type { TurnAttribution } from "@riziro/storage/shadow-git";
import type { MovedHead, RewindCapability, RewindPlan, RewindRequest, StashedWork } from "@riziro/shared/messages";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import { canSaveFiles } from "./backup";
import { findCut } from "./cut";
import type { StoredAgentSession } from "../../workplace/sessions";
import { leftRunning } from "./left-running";
import { leftByChildren, leftOutside } from "./left-outside";
import type { RewindPorts } from "./ports";
import { RewindError } from "./rewind-error";
import { checkRevision, readSession } from "./session-view";
import { contentsPutAside, recordedTurns, turnFiles } from "./turn-files";

/** Git tells whole seconds. No turn does anything within its first. */
const GIT_TICK_MS = 1000;

/** `including` are the paths whose doubtful changes go back too. When absent, those that are the agent's by all signs. */
export async function planRewind(
  ports: RewindPorts,
  request: RewindRequest,
  including?: readonly string[],
): Promise<RewindPlan> {
  const { sessionId, mode, target } = request;
  const session = await readSession(ports, sessionId);
  // Comes before the target is looked for, so a caller with an outdated revision learns that and
  // not that its target is missing.
  checkRevision(session, request.expectedRevision);
  const { messages, revision } = session;
  const cut = findCut(messages, target);
  if (!cut) throw new RewindError("TARGET_NOT_FOUND", "回退目标不存在或尚未加载");

  const runtime = normalizeAgentRuntime(session.record.agentRuntime);
  // For a conversation alone no file work is looked up: all three stay undefined, which makes
  // `supportsFiles` false and leaves the whole file part out of the plan below.
  const { files, unrecordedTurns, stashes } =
    mode === "conversation" ? {} : await workOf(ports, sessionId, cut.turnIds, including);
  const capability: RewindCapability = {
    runtime,
    supportsConversation: true,
    supportsFiles: files !== undefined,
    supportsBoth: files !== undefined,
    supportsUndo: await canSaveFiles(files),
    supportsRefine: !files?.length,
    supportsSubmission: false,
    reasons: {},
  };
  // Looked up in every mode: a rewind of the conversation tells what they have left and how many
  // still run, one of files counts those that have changed files.
  const children = childrenOf(ports, sessionId, messages.slice(cut.keptCount));
  // Not all have one: earlier versions ended each turn with a message that has none.
  const resumeAt = messages.slice(0, cut.keptCount).findLast(({ uuid }) => uuid)?.uuid ?? "";
  // `keptCount` counts from the start of the log: with 4 of 6 messages kept, those at places 4 and
  // 5 go. If the one at place 3 has no uuid, `resumeAt` falls back to an earlier one that has.
  // With none at all it is empty, and `keepThroughMessageUuid` is left out.
  const conversation = {
    keptCount: cut.keptCount,
    ...(resumeAt && { keepThroughMessageUuid: resumeAt }),
    removedMessageUuids: messages.slice(cut.keptCount).flatMap(({ uuid }) => uuid ?? []),
    nativeResume: { kind: runtime, resumeAt },
  };
  // Which parts are present carries meaning: `marksOf` and `leftRunning` go by `conversation` and
  // `shadowTurns`, not by `mode`. Setting one of them in the wrong mode would mark other turns as
  // gone.
  const plan: RewindPlan = {
    protocolVersion: 1,
    planId: randomUUID(),
    createdAt: Date.now(),
    sessionId,
    mode,
    target,
    runtime,
    revision,
    capability,
    prompts: cut.prompts,
    ...("turnId" in target && { turnId: target.turnId }),
    ...(mode !== "files" && {
      conversation,
      leftOutside: [
        ...leftOutside(ports, sessionId, messages.slice(cut.keptCount)),
        ...(await leftByChildren(ports, children)),
      ],
      runningChildren: children.filter(({ delegationStatus }) => delegationStatus === "running").length,
    }),
    ...(files && {
      files,
      shadowTurns: cut.turnIds,
      splitsTurn: cut.splitsTurn,
      unrecordedTurns,
      ...(await tracesInGit(ports, sessionId, cut.turnIds)),
      stashes,
      childrenWithFiles: await countWithFiles(ports, children),
    }),
  };
  // Needs the plan with both its parts, since it works out from them which calls go. The names are
  // added to a copy, and only when something still runs.
  const left = await leftRunning(ports, messages, plan);
  return { ...plan, ...(left.length > 0 && { runningCommands: left.map(({ name }) => name) }) };
}

/** The child sessions that were sent out by the turns that go. */
function childrenOf({ sessions }: RewindPorts, sessionId: string, going: readonly SDKMessage[]) {
  // Messages without a run put undefined into this set. The check of `sourceRunId` below keeps a
  // child that has none from matching it.
  const runs = new Set(going.map(runOf));
  return sessions
    .listSessions(true)
    .filter((child) => child.parentSessionId === sessionId && child.sourceRunId && runs.has(child.sourceRunId));
}

/** What becomes of files, and what git's stash gets back. */
async function workOf(ports: RewindPorts, id: string, turnIds: string[], including: readonly string[] | undefined) {
  // The stashes come first, for the contents put aside are read from them, and `turnFiles` needs
  // those contents to plan the files.
  const stashes = await stashesTakenBy(ports, id, turnIds);
  const putAside = await contentsPutAside(ports, id, stashes);
  const { previewTurns } = ports.captures;
  const { items: files, unrecordedTurns } = await turnFiles(previewTurns, id, turnIds, including, putAside);
  return { files, unrecordedTurns, stashes };
}

/** What they have taken out of git's stash. What they had put aside themselves goes back with the files. */
async function stashesTakenBy(ports: RewindPorts, id: string, turnIds: string[]): Promise<StashedWork[]> {
  const turns = await recordedTurns(ports, id, turnIds);
  const unstashed = turns.flatMap((turn) => turn.unstashed ?? []);
  const isTheirs = (at: number) => turns.some((turn) => hasWorkedInGit(turn, at));
  // If git cannot be asked, the plan is made without stashes; the files can still go back.
  return ports.repositories.lostStashes(unstashed, isTheirs).catch(() => []);
}

async function tracesInGit(ports: RewindPorts, id: string, turnIds: string[]) {
  const { sessions, repositories } = ports;
  const turns = await recordedTurns(ports, id, turnIds);
  const attached = turns.flatMap(({ roots }) =>
    roots.flatMap((root) => (root.kind === "attached" ? root.rootPath : [])),
  );
  const folders = [sessions.foldersOf(id).cwd, ...new Set(attached)];
  const isTheirs = (at: number) => turns.some((turn) => hasWorkedInGit(turn, at));
  // Here and below a failure of git counts as no traces, so that it does not prevent the whole
  // preview.
  const openOperations = await repositories.openOperations(folders, isTheirs).catch(() => []);
  const { commits, movedHeads } = await repositories
    .headTraces(folders, isTheirs)
    .catch(() => ({ commits: 0, movedHeads: [] }));
  // A rebase that is called off takes HEAD back.
  const goesBack = ({ root }: MovedHead) => openOperations.some((each) => each.root === root && each.kind === "rebase");
  // Where a rebase is still open, only the open operation is told. Telling the moved HEAD of that
  // root as well would report one thing twice.
  return { commits, openOperations, movedHeads: movedHeads.filter((moved) => !goesBack(moved)) };
}

/** Others work in the same repository while a turn goes on. */
function hasWorkedInGit({ startedAt, endedAt, gitCommands = [{ startedAt, endedAt }] }: TurnAttribution, at: number) {
  // A turn starts at 4200 and its git command runs from 5400 to 7800. A commit made at 5650 is
  // told as 5000, which is later than 4400, so it counts. Without recorded commands the whole turn
  // is taken as one.
  const isDuring = gitCommands.some((command) => at > command.startedAt - GIT_TICK_MS && at <= command.endedAt);
  // The tick must not reach back before the turn: with a start at 4200, a time of 4000 passes the
  // line above and is refused here.
  return isDuring && at >= startedAt && at <= endedAt;
}

async function countWithFiles({ captures }: RewindPorts, children: readonly StoredAgentSession[]): Promise<number> {
  // Counts children, not files. One whose changes cannot be read counts as having none.
  const changes = await Promise.all(children.map(({ id }) => captures.attributionsOf(id).catch(() => [])));
  return changes.filter((turns) => turns.some((turn) => turn.changes.length > 0)).length;
}
