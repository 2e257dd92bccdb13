import { homedir } from "node:os";
import { createFiles } from "../files";
import type { Base } from "./base";
import type { SessionsArea } from "./sessions";

export type FilesArea = ReturnType<typeof wireFiles>;

/** The person's files as sessions and pages reach them. */
export function wireFiles({ layout, desktop, scopedMessages }: Base, { sessions }: { sessions: SessionsArea }) {
  const files = createFiles({
    layout,
    homeDir: homedir(),
    desktop,
    sessions,
    storageOf: sessions.storageOf,
    prepareSharedFiles: sessions.prepareSharedFiles,
    approvals: { isApproved: () => false, approve() {} },
  });
  files.registerHandlers(scopedMessages);
  return files;
}
