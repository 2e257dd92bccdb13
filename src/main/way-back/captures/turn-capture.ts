/**
 * The captures around a turn, and a look before and after each call that may write. The host sees the calls of both
 * runtimes alike, so neither has to report anything. The model never waits for a capture, and a call that names its file
 * only for a look at that; a command waits for the whole.
 */
import type { AgentTool, ForeignTool, ToolInput } from "@riziro/agent-core/contract";
import { isWithin, realPathsOfFew, statsOf, writtenPath } from "@riziro/storage/files";
import { DISK_TICK_MS, readCommandWords } from "@riziro/storage/shadow-git";
import type { CommandWords, LocatedFile, SeenChange, Sighting } from "@riziro/storage/shadow-git";
import type { ShadowCaptureResult, ShadowCaptureRoot, TurnHeading } from "@riziro/storage/shadow-git";
import type { TurnEvidence, WritingCall } from "@riziro/storage/shadow-git";
import { promptTextOf } from "@riziro/shared/agent-messages";
import type { StashedWork } from "@riziro/shared/messages";
import { runtimeToolEffect, writesFiles } from "@riziro/shared/permissions";
import type { AccompaniedTurn, TurnHooks } from "../../agents/runs";
import type { CapturesPorts } from "./ports";
import { resolveWorkspaceShadowRoots, type Shadow, type Witness, type WorkspaceShadow } from "./workspace-shadow";

const MOST_SHOWN = 100;
const OVERTAKEN = "等待文件快照超时";
const UNSAVED =
  "这个工作区很大，第一次文件快照还在进行，Agent 的命令没有等它。命令里写明的文件已先保存；它另外改动的文件，可能无法回退到改动之前。";
/** "git add -A" also stages what the person has changed. */
const STAGES = /\bgit\b[^;&|\n]*\s(add|stage)\b/;
const STASHES = /\bgit\b[^;&|\n]*\sstash\b/;
/** Beyond so many changes a turn is recorded only at its end, or every further call would pay for all of them. */
const MOST_KEPT_AS_IT_RUNS = 5000;

/** A command whose turn has made way for another, which goes on watching it. */
export interface RunningCommand {
  call: WritingCall;
  ended: Promise<void>;
}

/** So often somebody asks how much a command has written. */
const COUNTING_MS = 200;
const MOST_COUNTS = 2000;

const LONGEST_PATH = 4096;

type Stamps = readonly (string | undefined)[];

/** `leftRunning` are the commands of this session, from turn to turn. */
export function accompanyTurn(
  ports: CapturesPorts,
  workspace: WorkspaceShadow,
  turn: AccompaniedTurn,
  leftRunning: Set<RunningCommand>,
): TurnHooks {
  const { request, session, runtime, folders } = turn;
  const { directories, files } = ports.attachedTo(session.id);
  const attached = { directories: [...directories, ...(request.additionalDirectories ?? [])], files };
  const startedAt = Date.now();
  const begunAt = performance.now();
  const calls: WritingCall[] = [];
  /** By the id of the tool use. */
  const awaitingResult = new Map<string, WritingCall>();
  /** From the look before them until the look after them. */
  const open = new Set<WritingCall>();
  const closedAt = new Map<WritingCall, number>();
  const inBackground = new Set<RunningCommand>();
  const sightings: Sighting[] = [];
  const inHand = new Set<string>();
  let counting: NodeJS.Timeout | undefined;
  const laterPromptIds: string[] = [];
  const staged = new Set<string>();
  /** By the id of the tool use, what was staged before it. */
  const stagedBefore = new Map<string, Promise<string[]>>();
  const unstashed: StashedWork[] = [];
  const stashesBefore = new Map<string, Promise<StashedWork[]>>();
  const notings = new Set<Promise<void>>();
  /** By the id of the tool use: the stamps of what its command names outside the roots. */
  const stampsBefore = new Map<string, Stamps>();
  let roots: ShadowCaptureRoot[] = [];
  let own = { cwd: folders.cwd, workDir: folders.workDir, ofHost: [] as string[] };
  let before: ShadowCaptureResult | undefined;
  let note: string | undefined;
  let hasEnded = false;
  let isToldOfUnsaved = false;
  let overtaken = Promise.withResolvers<undefined>();

  const witness: Witness = {
    callsSince: (time) => calls.filter((call) => open.has(call) || (closedAt.get(call) ?? 0) >= time),
    see({ changes, ...sighting }) {
      // The first capture also finds what the person has done before the turn. What a call writes was looked at before it.
      const isOfTurn = ({ rootId, path, changedAt = Infinity, seenAt = 0 }: SeenChange) =>
        sighting.during.some(({ file, startedAt: begun }) => {
          const isWritten = file?.place?.rootId === rootId && file.place.path === path;
          return begun < seenAt && (isWritten || changedAt > startedAt - DISK_TICK_MS);
        });
      sightings.push({ ...sighting, changes: before ? changes : changes.filter(isOfTurn) });
    },
    async noteInHand(paths) {
      const found = await Promise.all(paths.map(statsOf));
      // What was saved just before the turn may be heard of only now.
      for (const [place, path] of paths.entries())
        if (found[place] && found[place].mtimeMs > startedAt) inHand.add(path);
    },
    get roots() {
      return roots;
    },
    miss: (why) => void (note ??= why),
  };
  workspace.witnesses.add(witness);
  ports.followFiles(session.id);

  const logging = (what: string) => (error: unknown) => {
    note ??= (error as Error).message;
    console.warn(`[Shadow Git] ${what}:`, error);
  };

  async function findPlaces(): Promise<void> {
    const [cwd, workDir, ...ofHost] = await realPathsOfFew([
      folders.cwd,
      folders.workDir,
      ...ports.writtenByHost(folders),
    ]);
    own = { cwd: cwd!, workDir: workDir!, ofHost };
    roots = await resolveWorkspaceShadowRoots(ports, folders.workspace, attached);
  }
  /** Who has moved their data to another disk has left a link, and the agent's own calls name files below that. */
  const asAgentNames = (path: string) => (isWithin(own.cwd, path) ? folders.cwd + path.slice(own.cwd.length) : path);
  const placesFound = findPlaces();
  placesFound.catch(() => {});

  // Commands left running by earlier turns count from the start: what they write before the first capture is theirs.
  const stillRunning = [...leftRunning].map(({ call: { endedAt: _endedAt, ...begun }, ended }) => {
    const call = { ...begun, seq: calls.length + 1 };
    calls.push(call);
    open.add(call);
    return { call, ended };
  });

  const baseline = workspace
    .run(async (shadow) => {
      await placesFound;
      before = await shadow.captureSince(begunAt, "turn-before", roots);
      if (!before.ok) throw new Error(before.error);
      for (const { call, ended } of stillRunning) {
        workspace.tellNeighbours(roots, call);
        watchInBackground(call, ended);
      }
      leftRunning.clear();
    })
    .catch(logging("turn-before 采集失败，本轮归属可能不准"));

  const evidence = (): TurnEvidence => ({
    roots,
    calls,
    sightings,
    inHand: [...inHand],
    workDir: own.workDir,
    ofHost: own.ofHost,
  });

  function headingOf(after?: ShadowCaptureResult): TurnHeading {
    const gitCommands = calls.filter(({ command }) => command?.speaksOfGit);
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
      ...(staged.size > 0 && { staged: [...staged] }),
      ...(unstashed.length > 0 && { unstashed }),
      gitCommands: gitCommands.map(({ startedAt: begun, endedAt = Date.now() }) => ({ startedAt: begun, endedAt })),
      ...(before?.ok && { beforeCommitId: before.commitId, beforeTreeSha: before.treeSha }),
      ...(after?.ok && { afterCommitId: after.commitId, afterTreeSha: after.treeSha }),
      boundarySource: "shadow-git",
      roots,
      partial: after?.ok === true && after.roots.some(({ partial }) => partial),
      ...(note && { note }),
    };
  }

  const unlessOvertaken = <Seen>(looking: Promise<Seen>) => Promise.race([looking, overtaken.promise]);

  async function lookBeforeWriting(path: string): Promise<LocatedFile> {
    const seen = await unlessOvertaken(workspace.runAtOnce((shadow) => shadow.look(roots, path)));
    if (!seen) throw new Error(OVERTAKEN);
    return seen.file!;
  }

  /** Of a folder that holds more than is kept, the largest files are kept only when they are named. */
  async function lookBeforeCommand({ paths }: CommandWords): Promise<void> {
    const named = paths.length > 0 && workspace.runAtOnce((shadow) => shadow.lookFirst(roots, paths));
    const everywhere = baseline.then(() => workspace.run((shadow) => shadow.look(roots)));
    if (await unlessOvertaken(Promise.all([named, everywhere]))) return;
    witness.miss(OVERTAKEN);
    if (before || isToldOfUnsaved) return;
    isToldOfUnsaved = true;
    turn.tellPerson(UNSAVED);
  }

  function countWritten(): void {
    const commands = [...awaitingResult].filter(([, { command }]) => command);
    if (commands.length === 0) {
      clearInterval(counting);
      counting = undefined;
    }
    for (const [toolUseId, { written = [] }] of commands) {
      const askedAt = Date.now();
      const bytes = written.length < MOST_COUNTS ? turn.bytesWritten(toolUseId) : undefined;
      if (!bytes) continue;
      // While nothing is written, only the latest time counts.
      if ([-2, -1].every((place) => written.at(place)?.all === bytes.all)) written.pop();
      written.push({ askedAt, at: Date.now(), ...bytes });
    }
  }

  const isOutside = (path: string) => !roots.some(({ rootPath }) => isWithin(rootPath, path));

  /** Stamps that change when something is taken away: a folder's time tells that something has left it. */
  const stampsOf = (paths: readonly string[]) =>
    Promise.all(
      paths.filter(isOutside).map(async (path) => {
        const stats = await statsOf(path);
        return stats && `${stats.ino}:${stats.isDirectory() ? stats.mtimeMs : ""}`;
      }),
    );

  async function noteStaged(toolUseId: string): Promise<void> {
    const before = new Set(await stagedBefore.get(toolUseId));
    for (const path of await ports.stagedIn(own.cwd)) if (!before.has(path)) staged.add(path);
  }

  async function noteUnstashed(toolUseId: string): Promise<void> {
    const left = new Set((await ports.stashesIn(own.cwd)).map(({ commit }) => commit));
    unstashed.push(...(await stashesBefore.get(toolUseId)!).filter(({ commit }) => !left.has(commit)));
  }

  async function noteOrigins(shadow: Shadow, call: WritingCall): Promise<void> {
    const outside = call.command?.paths.filter(isOutside) ?? [];
    const seen = sightings.filter(({ during }) => during.includes(call)).flatMap(({ changes }) => changes);
    const arrived = seen.filter(({ after, copyOf }) => after && !copyOf);
    if (outside.length === 0 || arrived.length === 0) return;
    for (const [place, origin] of (await shadow.call("originsOf", arrived, outside, startedAt)).entries())
      if (origin) arrived[place]!.copyOf = origin;
  }

  /** Resolves with the files that the call has changed. */
  function close(call: WritingCall, stamps: Stamps = []): Promise<string[]> {
    call.endedAt = Date.now();
    return (call.file ? workspace.runAtOnce : workspace.run)(async (shadow) => {
      const now = stamps.length > 0 ? await stampsOf(call.command!.paths) : [];
      call.hasTaken = stamps.some((stamp, index) => stamp !== now[index]);
      await shadow
        .look(roots, call.file?.absolutePath)
        .finally(() => (open.delete(call), closedAt.set(call, performance.now())));
      if (!sightings.some(({ during }) => during.includes(call))) return [];
      await noteOrigins(shadow, call);
      if (sightings.reduce((sum, { changes }) => sum + changes.length, 0) > MOST_KEPT_AS_IT_RUNS) return [];
      return shadow.call("recordRunningTurn", headingOf(), evidence(), call.seq);
    }).catch((error: unknown) => (logging("工具执行后采集失败")(error), []));
  }

  function watchInBackground(call: WritingCall, ended: Promise<void>): void {
    call.isInBackground = true;
    const running = { call, ended };
    inBackground.add(running);
    void ended.then(() => {
      inBackground.delete(running);
      leftRunning.delete(running);
      return hasEnded ? [] : close(call);
    });
  }

  return {
    async beforeTool(toolName, input, toolUseId, tool) {
      await placesFound;
      const line = runtimeToolEffect(toolName) === "runs commands" ? String(input["command"]) : "";
      if (STAGES.test(line))
        stagedBefore.set(
          toolUseId,
          ports.stagedIn(own.cwd).catch(() => []),
        );
      if (STASHES.test(line))
        stashesBefore.set(
          toolUseId,
          ports.stashesIn(own.cwd).catch(() => []),
        );
      await Promise.all([stagedBefore.get(toolUseId), stashesBefore.get(toolUseId)]);
      const writing = await writingOf(toolName, input, own.cwd, tool);
      if (!writing || before?.ok === false) return;
      const { source, command, path } = writing;
      try {
        const file = command ? void (await lookBeforeCommand(command)) : await lookBeforeWriting(path);
        if (command) stampsBefore.set(toolUseId, await stampsOf(command.paths));
        const at = Date.now();
        const written = [{ at, all: 0, toDisk: 0 }];
        const call = { seq: calls.length + 1, toolName, source, file, command, startedAt: at, written };
        calls.push(call);
        open.add(call);
        workspace.tellNeighbours(roots, call);
        awaitingResult.set(toolUseId, call);
        if (command) counting ??= setInterval(countWritten, COUNTING_MS).unref();
      } catch (error) {
        logging("工具执行前采集失败")(error);
      }
    },

    overtaken() {
      overtaken.resolve(undefined);
      overtaken = Promise.withResolvers();
    },

    afterTool(toolUseId, hasFailed) {
      if (stagedBefore.has(toolUseId)) notings.add(noteStaged(toolUseId).catch(() => {}));
      if (stashesBefore.has(toolUseId)) notings.add(noteUnstashed(toolUseId).catch(() => {}));
      const call = awaitingResult.get(toolUseId);
      if (!call) return undefined;
      awaitingResult.delete(toolUseId);
      call.hasFailed = hasFailed;
      const goesOn = turn.endOfTask(toolUseId);
      if (goesOn) return void watchInBackground(call, goesOn);
      const closed = close(call, stampsBefore.get(toolUseId));
      // The call's result does not wait for a first capture that it has overtaken.
      if (!call.file && !before) return undefined;
      return closed.then((paths) => {
        // The input of a file tool names its file already.
        if (call.file || paths.length === 0) return undefined;
        const changes = paths.slice(0, MOST_SHOWN).map((path) => ({ path: asAgentNames(path), source: call.source }));
        const more = paths.length - changes.length;
        return { riziroFileChanges: changes, ...(more > 0 && { riziroMoreFileChanges: more }) };
      });
    },

    hear(message) {
      const isLaterPrompt = promptTextOf(message) !== undefined && message.uuid !== request.uuid;
      if (isLaterPrompt && message.uuid) laterPromptIds.push(message.uuid);
    },

    end({ backgroundTasksPending }) {
      hasEnded = true;
      clearInterval(counting);
      const endedAt = performance.now();
      if (backgroundTasksPending) for (const running of inBackground) leftRunning.add(running);
      for (const call of open) call.endedAt ??= Date.now();
      workspace
        .run(async (shadow) => {
          try {
            for (const { file } of open) if (file) await shadow.look(roots, file.absolutePath).catch(() => {});
            const after = before?.ok ? await shadow.captureSince(endedAt, "turn-after", roots) : undefined;
            await Promise.all(notings);
            await shadow.call("recordTurn", headingOf(after), evidence());
          } finally {
            workspace.witnesses.delete(witness);
          }
        })
        .catch((error: unknown) => {
          workspace.witnesses.delete(witness);
          logging("turn 结束采集失败")(error);
        });
    },
  };
}

async function writingOf(toolName: string, input: ToolInput, cwd: string, tool?: AgentTool) {
  const { command: line, file_path: path = input["notebook_path"] } = input;
  if (writesFiles(toolName) && typeof path === "string") {
    const source = toolName === "Write" ? ("write" as const) : ("edit" as const);
    return { source, path: writtenPath(cwd, path) };
  }
  if (tool?.foreign && mayWriteHere(tool.foreign)) {
    const words = [toolName, ...wordsIn(input)].map((word) => JSON.stringify(word));
    const command = { ...(await readCommandWords(words.join(" "), cwd)), worksUncounted: true, mayOnlyRead: true };
    return { source: "bash" as const, command };
  }
  if (runtimeToolEffect(toolName) !== "runs commands" || typeof line !== "string") return undefined;
  return { source: "bash" as const, command: await readCommandWords(line, cwd) };
}

/** What answers over the network mostly works on another machine. */
const mayWriteHere = ({ server, onlyReads }: ForeignTool) => !onlyReads && !["http", "sse"].includes(server.type);

/** All that may name a file. */
function wordsIn(input: unknown): string[] {
  if (typeof input === "string") return input.length <= LONGEST_PATH ? [input] : [];
  return typeof input === "object" && input !== null ? Object.values(input).flatMap(wordsIn) : [];
}
