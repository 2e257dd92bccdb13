/*
 * Drives the session code of the main process: sessions are created, talk, write files, move
 * between workspaces and are deleted. outcomes keeps what each session said and wrote, and expects
 * nothing to lie outside its place. open builds a small configuration and a project folder under
 * the root, creates the sessions on them, and catches the page handlers so that moves and
 * deletions go through them. Pending work is resumed before each step and each read. read then
 * checks the session list against the files that are really on the disk.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { atomicWriteFileSync } from "@riziro/storage/files";
import { layoutOf } from "@riziro/storage/root";
import { promptTextOf } from "@riziro/shared/agent-messages";
import { createSessionLocks } from "../../../src/main/workplace/session-locks";
import { createSessions } from "../../../src/main/workplace/sessions";
import type { Subject } from "../subject";
import { freshName, foundName, fullTextOf } from "../texts";

interface Session {
  workspace: string;
  said: string[];
  files: string[];
  /** How many of its logs and files lie anywhere but at its place. */
  strays: number;
}

/** By title. */
type Sessions = Record<string, Session>;

type Step =
  | { kind: "create" | "move"; title: string; workspace: string }
  | { kind: "say" | "write"; title: string; name: string }
  | { kind: "remove"; title: string };

/**
 * The ids of the workspaces, also used as their names. Only project gets a root path of its own,
 * outside the configuration folder.
 */
const WORKSPACES = ["default", "managed", "project"];
const MOST = 3;

/** Sessions that move between workspaces and layouts, or are deleted, with their logs, long texts and work. */
export const sessionPlaces: Subject<Sessions, Step> = {
  name: "session places",
  empty: {},
  mostCalls: 60,

  propose(state, random) {
    const titles = Object.keys(state);
    const workspace = random.pick(WORKSPACES);
    if (titles.length === 0 || (titles.length < MOST && random.onceIn(6))) {
      return { kind: "create", title: freshName("session", random, state), workspace };
    }
    const title = random.pick(titles);
    const { said, files } = state[title]!;
    // Eight texts and files together still allow another one. At nine the session has to go, which
    // bounds its size.
    if (random.onceIn(8) || said.length + files.length > 8) return { kind: "remove", title };
    // Every other text is long enough to lie in a file of its own, which other sessions share.
    const name = `text${random.below(1000) * random.pick([1, 41])}`;
    // A session first has to say something and then to write a file, so a move always has both a
    // log and work to carry.
    if (said.length === 0 || random.onceIn(5)) return { kind: "say", title, name };
    if (files.length === 0 || random.onceIn(6)) {
      // Files are not removed one by one, so the count plus one is always a free number.
      return { kind: "write", title, name: `file${files.length + 1}` };
    }
    // The target can be the workspace where the session already is, so that case is played too.
    return { kind: "move", title, workspace };
  },

  outcomes(state, step) {
    const { [step.title]: session, ...others } = state;
    // For a new session there is nothing to spread, which is why create sets all four fields
    // itself.
    const withSession = (changes: Partial<Session>) => ({ ...others, [step.title]: { ...session!, ...changes } });
    switch (step.kind) {
      case "create":
        return { done: withSession({ workspace: step.workspace, said: [], files: [], strays: 0 }) };
      case "say":
        return { done: withSession({ said: [...session!.said, step.name] }) };
      case "write":
        return { done: withSession({ files: [...session!.files, step.name] }) };
      case "move": {
        const done = withSession({ workspace: step.workspace });
        // A move that is refused may still have been carried out, but then in full: strays stays
        // 0, so a log or file left at the old place is not accepted.
        return { done, refused: [done] };
      }
      case "remove": {
        // On a full disk its files go first, to make room for the wish.
        const emptied = [withSession({ said: [] }), withSession({ said: [], files: [] })];
        // The log empties before the files do. A session that still has its messages but has lost
        // its files is not among the accepted states.
        return { done: others, refused: [others, ...emptied] };
      }
    }
  },

  open(root) {
    const folder = join(root, "places");
    const layout = layoutOf(join(folder, "config"));
    const rootPath = join(folder, "project");
    mkdirSync(layout.configDir, { recursive: true });
    mkdirSync(rootPath, { recursive: true });
    writeFileSync(join(rootPath, "README.md"), "");
    // Anew each time: a copy of the root must not lead to the original's project.
    const workspaces = WORKSPACES.map((id) => ({
      id,
      name: id,
      slug: id,
      ...(id === "project" && { rootPath, storageMode: "project" }),
    }));
    writeFileSync(layout.agentWorkspacesIndexPath, JSON.stringify({ version: 4, workspaces }));

    // Throwing makes a step fail if it ever reaches one of these parts, where a made-up answer
    // would hide it.
    const unused = () => {
      throw new Error("not needed here");
    };
    const sessions = createSessions({
      layout,
      locks: createSessionLocks(),
      windows: { sendToAll() {} },
      dialogs: { openFiles: unused, saveFile: unused },
      attachments: { backUp: unused, read: unused },
      presets: () => ({
        policyOf: unused,
        referenceOf: unused,
        presentIdOf: unused,
        // With no binding and no model, a new session does not depend on any preset.
        bindingForNewSession: () => undefined,
        modelForNewSession: () => undefined,
        takeAlong: async () => undefined,
      }),
      preferredRuntime: () => "pi",
      readConversation: unused,
      tellUnfinished() {},
      listUnreadable: unused,
    });
    const handlers = new Map<string, (...values: unknown[]) => unknown>();
    // The handlers land in the map under their channel names, from where perform calls them.
    // Without bind, set would lose its map and throw.
    sessions.registerHandlers({ handle: handlers.set.bind(handlers) } as unknown as PageMessages);
    const idOf = (title: string) => sessions.listSessions().find((session) => session.title === title)!.id;

    return {
      async perform(step) {
        // Work that an earlier step or an interrupted run left open is finished first, so the step
        // starts from a settled state.
        await sessions.resumeWork();
        if (step.kind === "create") return sessions.createSession({ title: step.title, workspaceId: step.workspace });
        const sessionId = idOf(step.title);
        switch (step.kind) {
          case "say": {
            const content = [{ type: "text" as const, text: fullTextOf(step.name) }];
            return sessions.appendMessages(sessionId, [{ type: "user", message: { content } }]);
          }
          case "write": {
            // The path is asked for at each write, because a move may have changed the storage
            // folder since the last one.
            const path = join(sessions.prepareFolders(sessionId).storageDir, "work", step.name);
            return atomicWriteFileSync(path, fullTextOf(step.name));
          }
          case "move":
            return handlers.get("agent:move-session-to-workspace")!(
              {},
              { sessionId, targetWorkspaceId: step.workspace },
            );
          case "remove":
            // The deletion may leave work behind, so the step is over only when that has been
            // resumed as well.
            await handlers.get("agent:delete-session")!({}, sessionId);
            return sessions.resumeWork();
        }
      },

      async read() {
        await sessions.resumeWork();
        // Matches the names that propose gives to files, such as file3, and passes over the README
        // of the project.
        const isWork = (path: string) => /^file\d+$/.test(basename(path));
        // The whole folder is searched, project and configuration alike, so copies in a former
        // workspace are found too. The listing gives relative paths, which are joined to the
        // folder to compare with full ones.
        const kept = readdirSync(folder, { recursive: true, encoding: "utf8" })
          .filter((path) => path.endsWith(".jsonl") || isWork(path))
          .map((path) => join(folder, path));
        const state: Sessions = {};
        for (const { id, title, workspaceId } of sessions.listSessions()) {
          const work = join(sessions.foldersOf(id).storageDir, "work");
          // Sorting as text keeps the order of writing only up to file9, since file10 would come
          // before file2. The limit in propose keeps the count below that.
          const files = existsSync(work) ? readdirSync(work).filter(isWork).sort() : [];
          // A stray is a kept path that holds the session's id but is neither its log nor within
          // its work folder. A log left behind by a move would give 1 where the model expects 0.
          state[title] = {
            workspace: workspaceId!,
            said: (await sessions.readMessages(id)).map((message) => foundName(promptTextOf(message)!)),
            files: files.map((name) => foundName(readFileSync(join(work, name), "utf8"))),
            strays: kept.filter(
              (path) => path.includes(id) && path !== sessions.logPathOf(id) && !path.startsWith(work),
            ).length,
          };
        }
        const ids = sessions.listSessions().map(({ id }) => id);
        // A path without the id of any listed session belongs to none of them. The state goes by
        // title and has no place for it, so it is thrown as an error.
        const left = kept.find((path) => !ids.some((id) => path.includes(id)));
        if (left) throw new Error(`a deleted session has left ${left}`);
        return state;
      },
    };
  },
};
