/*
 * Joins the backup to the data of the other areas and registers it for messages, program start,
 * startup and quit. Reading and merging of documents goes through the shared carried list, to
 * which the settings are added here, while conversations, transcripts, Skills and attachments are
 * reached through callbacks. It also declares the per-session file that notes which files were
 * seen, so that sessions know what to do with it on a move, a fork or a rewind. Work under way is
 * reported as work on data.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { startPackingThreads } from "@riziro/storage/archives";
import { rootPlaces } from "@riziro/storage/root";
import { STARTER_FILES } from "../agents/agent-setup/memory/global/starter-files";
import { createBackup } from "../application/backup";
import { seenFilesPathOf } from "../application/backup/seen-files";
import { mergeSettings, replacedSettings } from "../application/backup/settings";
import { readTranscript } from "../way-back/forks/conversation/runtime-memory";
import type { Areas } from "./areas";

/** The other processors are for whoever works meanwhile. */
const PACKING_THREADS = 2;

export function wireBackup(areas: Areas): void {
  const { layout, desktop, secrets, settings, carried, catalogChanged, startup, quit, startListeners } = areas;
  const { shell, chat, sessions, files, agentSetup, runtimeMemories } = areas;
  // Starter files are recognised by their whole text, so one that was changed by a single
  // character no longer counts as a starter.
  const starters = new Set(Object.values(STARTER_FILES));
  const backup = createBackup({
    layout,
    secrets,
    carried,
    dialogs: desktop.dialogs,
    openFolder: (path) => desktop.system.openPath(path),
    homeDir: homedir(),
    sessions,
    conversations: chat.conversations,
    conversationsChanged: () => catalogChanged("conversations"),
    notesChanged: () => catalogChanged("scratch-pad"),
    draftsArrived: () => desktop.messages.sendToAll("migration:drafts-arrived"),
    transcripts: {
      find: runtimeMemories.find,
      // The transcript is read into memory under a fresh runtime session id, so a planted copy
      // does not share the id of the one it came from. The key piSessionFile is left out when
      // there is no such file, rather than being present as undefined.
      async plant(session, folders, file, adapt) {
        const memory = {
          runtimeSessionId: randomUUID(),
          file,
          lines: await readTranscript(file),
        };
        const { sdkSessionId, piSessionFile } = await runtimeMemories.plant(memory, session, folders, adapt);
        return { sdkSessionId, ...(piSessionFile && { piSessionFile }) };
      },
    },
    // With -z Git separates names by null characters, and with --directory a wholly ignored folder
    // is one entry that ends in a slash. "dist/\0.env\0" splits into "dist/", ".env" and an empty
    // rest, of which only "dist" is returned. Without Git, or without output, the list is empty.
    async ignoredFoldersIn(rootPath) {
      const list = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];
      const { stdout = "" } = (await (await areas.environment.git())?.runIn(rootPath, list)) ?? {};
      return stdout.split("\0").flatMap((name) => (name.endsWith("/") ? [name.slice(0, -1)] : []));
    },
    startPackingThreads() {
      const program = join(areas.builtDirectory, "packing-thread.js");
      // Without the built program beside the host there are no packing threads, and the caller
      // gets undefined.
      return existsSync(program) ? startPackingThreads(program, PACKING_THREADS) : undefined;
    },
    skillsOf: async ({ slug }) =>
      (await agentSetup.skills.listWorkspaceSkills(slug)).map(({ slug, name, enabled }) => ({ slug, name, enabled })),
    attachablePath: files.attachablePath,
    attachPath: files.attachToWorkspace,
    isStarterFile: (_, text) => starters.has(text),
    showMainWindow: shell.showMainWindow,
  });
  backup.registerHandlers(desktop.messages);
  areas.workOnData.push(backup.workUnderWay);
  sessions.addSessionData({
    kind: "备份过的文件",
    onMove: "stays",
    at: ({ id }) => seenFilesPathOf(layout.seenFilesDir, id),
    onFork: "nothing",
    // What it has taken back nobody deleted: that comes again with its messages, when they go on elsewhere.
    comesFrom: {
      turns: "noted with them",
      // With force, removing a file that was never written is no error, so sessions without one
      // pass through here too.
      follow: ({ sessionId }) => rm(seenFilesPathOf(layout.seenFilesDir, sessionId), { force: true }),
    },
  });
  // Before the channels, one of which would take the place of a default that comes along.
  carried.documents.unshift({
    place: rootPlaces.settingsPath,
    packedAs: "auth/settings.json",
    replaces: (packed) => replacedSettings(packed, settings.get()),
    async merge(packed, { keep, warn }) {
      // The present settings file is handed over as something to keep, through a callback that
      // mergeSettings can call. The theme is chosen again only if the merge reports something new.
      const isNew = await mergeSettings(packed, settings, secrets, { keep: () => keep(layout.settingsPath), warn });
      if (isNew) shell.chooseTheme({});
      return isNew;
    },
  });
  startListeners.push(backup.hearStart);
  startup.push(
    { label: "removePackageLeftOvers", kind: "after-start", run: backup.removeLeftOvers },
    { label: "settleImports", kind: "with-data", run: backup.settle },
  );
  quit.remoteCleanup.push({ label: "backups", run: backup.close });
}
