/**
 * The captures around a turn, and a look before and after each call that may write. The host sees the calls of both
 * runtimes alike, so neither has to report anything. The model never waits for a capture; a call that may write does.
 */
import { homedir } from "node:os";
import { resolve } from "node:path";
import type { ToolInput } from "@riziro/agent-core/contract";
import { realPathOf } from "@riziro/session-store/files";
import {
  readCommandEffects,
  type Sighting,
  type TurnEvidence,
  type WritingCall,
} from "@riziro/session-store/shadow-git";
import type { ShadowCaptureResult, ShadowCaptureRoot, TurnHeading } from "@riziro/session-store/shadow-git";
import { promptTextOf } from "@riziro/shared/agent-messages";
import { runtimeToolEffect, writesFiles } from "@riziro/shared/permissions";
import type { AccompaniedTurn, TurnHooks } from "../runs";
import type { CapturesPorts } from "./ports";
import { NoGitError, resolveWorkspaceShadowRoots, type Witness, type WorkspaceShadow } from "./workspace-shadow";

const MOST_SHOWN = 100;
/** Beyond so many changes a turn is recorded only at its end, or every further call would pay for all of them. */
const MOST_KEPT_AS_IT_RUNS = 2000;

/**
 * Starts the capture before the turn at once and returns the hooks that follow it. beforeTool
 * opens a call, afterTool closes it, and end records the whole turn. They share the lists below,
 * which evidence hands over as they stand at that moment.
 */
export function accompanyTurn(ports: CapturesPorts, workspace: WorkspaceShadow, turn: AccompaniedTurn): TurnHooks {
  const { request, session, runtime, folders } = turn;
  const attached = [...ports.attachedFoldersOf(session.id), ...(request.additionalDirectories ?? [])];
  const startedAt = Date.now();
  const calls: WritingCall[] = [];
  /** By the id of the tool use. */
  const awaitingResult = new Map<string, WritingCall>();
  /** From the look before them until the look after them. */
  const open = new Set<WritingCall>();
  const sightings: Sighting[] = [];
  const laterPromptIds: string[] = [];
  let roots: ShadowCaptureRoot[] = [];
  // The folders as given, until the baseline has resolved their real paths.
  let own = folders;
  let before: ShadowCaptureResult | undefined;
  let note: string | undefined;
  let hasEnded = false;
  /** A call has run unseen, so what is seen from now on may be in the middle of its work. */
  let isOvertaken = false;

  const witness: Witness = {
    // A copy, so a sighting keeps the calls that were open then, even after open changes.
    openCalls: () => [...open],
    see: (sighting) => void sightings.push(sighting),
    miss: (why) => void (note ??= why),
  };

  // The first reason stays in the note and later ones are only logged. A missing Git goes into the
  // note without a console warning.
  const logging = (what: string) => (error: unknown) => {
    note ??= (error as Error).message;
    if (!(error instanceof NoGitError)) console.warn(`[Shadow Git] ${what}:`, error);
  };

  // Its failures are caught here, so waiting for it never rejects. Whoever waits has to look at
  // before to learn whether it worked.
  const baseline = workspace
    .run(async (shadow) => {
      roots = await resolveWorkspaceShadowRoots(ports, folders.workspace, attached);
      const [cwd, storageDir, errorsLogPath] = await Promise.all(
        [folders.cwd, folders.storageDir, folders.errorsLogPath].map(realPathOf),
      );
      own = { ...folders, cwd: cwd!, storageDir: storageDir!, errorsLogPath: errorsLogPath! };
      before = await shadow.capture("turn-before", roots);
      if (!before.ok) throw new Error(before.error);
      // Joins only after the first capture has succeeded, and not once a call has run unseen,
      // since its changes could then be put down to the wrong call.
      if (!isOvertaken) workspace.witnesses.add(witness);
    })
    .catch(logging("turn-before 采集失败，本轮归属可能不准"));

  const evidence = (): TurnEvidence => ({
    roots,
    calls,
    sightings,
    storageDir: own.storageDir,
    errorsLogPath: own.errorsLogPath,
  });

  // Without a capture after the turn it describes one that still runs: endedAt is then merely the
  // time of asking, and partial is false.
  function headingOf(after?: ShadowCaptureResult): TurnHeading {
    return {
      schemaVersion: 1,
      workspaceId: folders.workspace.id,
      sessionId: session.id,
      runtime,
      turnId: request.uuid,
      turnIdSource: "user-message",
      startedAt,
      endedAt: Date.now(),
      ...(laterPromptIds.length > 0 && { laterPromptIds }),
      ...(before?.ok && { beforeCommitId: before.commitId, beforeTreeSha: before.treeSha }),
      ...(after?.ok && { afterCommitId: after.commitId, afterTreeSha: after.treeSha }),
      boundarySource: "shadow-git",
      roots,
      partial: after?.ok === true && after.roots.some(({ partial }) => partial),
      ...(note && { note }),
    };
  }

  /** Resolves with the files that the call has changed. */
  function close(call: WritingCall): Promise<string[]> {
    // Taken before the work is handed to the workspace, so waiting there does not lengthen the
    // call.
    call.endedAt = Date.now();
    return workspace
      .run(async (shadow) => {
        // The call stays open during this look, so that what it changed is still seen as its own.
        // It leaves the set even if the look fails, or it would be counted as open during later
        // calls.
        await shadow.look(roots, call.file?.absolutePath).finally(() => open.delete(call));
        if (!sightings.some(({ during }) => during.includes(call))) return [];
        // Counts the changes of the whole turn, not of this call: 1500 earlier ones and 600 new
        // make 2100, so nothing is recorded now. The sightings stay for end.
        if (sightings.reduce((sum, { changes }) => sum + changes.length, 0) > MOST_KEPT_AS_IT_RUNS) return [];
        return shadow.call("recordRunningTurn", headingOf(), evidence(), call.seq);
      })
      .catch((error: unknown) => (logging("工具执行后采集失败")(error), []));
  }

  return {
    async beforeTool(toolName, input, toolUseId) {
      await baseline;
      // Without a good capture before the turn there is nothing to compare with, so no call is
      // followed.
      const writing = before?.ok ? writingOf(toolName, input, own.cwd) : undefined;
      if (!writing) return;
      const { source, command, path } = writing;
      await workspace
        .run(async (shadow) => {
          // Looks before the call joins the open ones, so earlier changes are not put down to it.
          const { file } = await shadow.look(roots, path);
          // The turn may have been overtaken during the look. The call may then be running
          // already, and this would be no true beginning.
          if (isOvertaken) return;
          const call = { seq: calls.length + 1, toolName, source, file, command, startedAt: Date.now() };
          calls.push(call);
          open.add(call);
          awaitingResult.set(toolUseId, call);
        })
        .catch(logging("工具执行前采集失败"));
    },

    overtaken() {
      isOvertaken = true;
      witness.miss("等待文件快照超时");
    },

    // Undefined for a call that is not followed or whose task goes on. Otherwise a promise of the
    // changed files, or of undefined when there is nothing to add.
    afterTool(toolUseId, hasFailed) {
      const call = awaitingResult.get(toolUseId);
      if (!call) return undefined;
      awaitingResult.delete(toolUseId);
      call.hasFailed = hasFailed;
      const goesOn = turn.endOfTask(toolUseId);
      // A task that outlasts its tool result is closed when it ends. If the turn has ended by
      // then, end has already dealt with the call.
      if (goesOn) return void goesOn.then(() => (hasEnded ? [] : close(call)));
      return close(call).then((paths) => {
        // The input of a file tool names its file already.
        if (call.file || paths.length === 0) return undefined;
        return { riziroFileChanges: paths.slice(0, MOST_SHOWN).map((path) => ({ path, source: call.source })) };
      });
    },

    hear(message) {
      const isLaterPrompt = promptTextOf(message) !== undefined && message.uuid !== request.uuid;
      if (isLaterPrompt && message.uuid) laterPromptIds.push(message.uuid);
    },

    end() {
      hasEnded = true;
      // Calls still open stop with the turn. One that is just being closed keeps the end it has.
      for (const call of open) call.endedAt ??= Date.now();
      workspace
        .run(async (shadow) => {
          try {
            // A failed look at one file must not prevent the capture and the record that follow.
            for (const { file } of open) if (file) await shadow.look(roots, file.absolutePath).catch(() => {});
            const after = before?.ok ? await shadow.capture("turn-after", roots) : undefined;
            // The turn is recorded even without captures; its heading then lacks the commits and
            // carries the note.
            await shadow.call("recordTurn", headingOf(after), evidence());
          } finally {
            workspace.witnesses.delete(witness);
          }
        })
        .catch((error: unknown) => {
          // Needed as well as the finally above, for a failure before the callback has begun.
          workspace.witnesses.delete(witness);
          logging("turn 结束采集失败")(error);
        });
    },
  };
}

/**
 * Undefined means that the call needs no look, either because it writes nothing or because its
 * input does not tell.
 */
function writingOf(toolName: string, input: ToolInput, cwd: string) {
  const { command: line, file_path: path = input["notebook_path"] } = input;
  if (writesFiles(toolName) && typeof path === "string") {
    const source = toolName === "Write" ? ("write" as const) : ("edit" as const);
    // A leading ~ counts only before a slash: with the home /home/me, ~/a.txt becomes
    // /home/me/a.txt, while ~bob/a.txt is taken as relative to cwd.
    return { source, path: resolve(cwd, path.replace(/^~(?=[\\/])/, homedir)) };
  }
  if (runtimeToolEffect(toolName) !== "runs commands" || typeof line !== "string") return undefined;
  const command = readCommandEffects(line, cwd);
  // A command that is open-ended is followed even when no target can be named.
  return command.isOpenEnded || command.targets.length > 0 ? { source: "bash" as const, command } : undefined;
}
