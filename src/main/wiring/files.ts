/*
 * Joins files, git changes, previews and screenshots, and registers the handlers of each for the
 * page. The files come first, because git changes and previews are built on them. Sessions and
 * files work both ways: files use the sessions' storage and approvals, and give back a source of
 * outside paths and news of changed repositories.
 */
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { createFiles } from "../workplace/files";
import { createGitChanges } from "../workplace/git";
import { createPreviews } from "../viewing/previews";
import { createScreenshots } from "../viewing/previews/screenshots";
import type { With } from "./areas";

/** The person's files and repositories as sessions and pages reach them. */
export function wireFiles(areas: With<"shell" | "services" | "sessions" | "environment">) {
  const { layout, desktop, builtDirectory, shell, services, sessions, environment, core } = areas;
  const files = createFiles({
    layout,
    homeDir: homedir(),
    desktop,
    sessions,
    storageOf: sessions.storageOf,
    prepareSharedFiles: sessions.prepareSharedFiles,
    approvals: sessions.approvals,
  });
  sessions.approvals.addSource(files.outsidePathsOf);
  files.registerHandlers(desktop.messages);
  files.onChanged((path) => {
    // Only the last part of the path counts: "/a/.git" and "/a/.gitignore" make the sessions
    // follow the repository, while "/a/.git/index" does not.
    if ([".git", ".gitignore"].includes(basename(path))) sessions.followRepository(path);
  });
  createGitChanges({ git: environment.git, files }).registerHandlers(desktop.messages);
  const previews = createPreviews({
    desktop,
    files,
    documents: services.documents,
    modelViewer: join(builtDirectory, "model-viewer.js"),
    pageVisitor: join(builtDirectory, "page-visitor.js"),
    pagesDirectory: join(builtDirectory, "renderer"),
    openWindow: shell.openWindow,
    workAreaAround: shell.workAreaAround,
    shareCore: core.targets.share,
  });
  previews.registerHandlers(desktop.messages);
  createScreenshots({ desktop, homeDir: homedir() }).registerHandlers(desktop.messages);
  return { ...files, previews };
}
