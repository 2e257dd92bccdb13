import { push, request, synchronous } from "./row";
import type { DraftChange, DraftKind, HeldFile } from "./types/draft";

/** What people have written and not handed over yet. The host keeps it, whoever serves the window. */
export const draftMessages = {
  "drafts:read-all": request<[kind: DraftKind], DraftChange[]>().as("readDrafts"),
  "drafts:read": request<[kind: DraftKind, key: string], unknown>().as("readDraft"),
  /** Answered when the disk has it. The page hears before that when the host has it: news from then on are newer. */
  "drafts:write": request<[kind: DraftKind, changes: readonly DraftChange[], order: number], void>().as("writeDrafts"),
  "drafts:received": push<[kind: DraftKind, order: number]>().as("onDraftsReceived"),
  "drafts:write-sync": synchronous<[kind: DraftKind, changes: readonly DraftChange[]], boolean>().as("writeDraftsSync"),
  /** For what has been deleted, of which other windows hear themselves: somebody may be writing there. */
  "drafts:forget": request<[kind: DraftKind, keys: readonly string[]], void>().as("forgetDrafts"),
  /** What another window has written. */
  "drafts:changed": push<[kind: DraftKind, changes: readonly DraftChange[]]>().as("onDraftsChanged"),

  /** Files for an agent, until their message is sent: what lies in the session's folder the agent can read. */
  "drafts:hold-file": request<[file: HeldFile, bytes: Uint8Array], void>().as("holdFile"),
  "drafts:read-held-file": request<[file: HeldFile], Uint8Array | null>().as("readHeldFile"),
  "drafts:forget-held-file": request<[file: HeldFile], void>().as("forgetHeldFile"),
  "drafts:forget-held-files": request<[sessionId: string], void>().as("forgetHeldFiles"),

  /** Earlier versions kept all of this in the browser's database, from which it is taken over once. */
  "drafts:wants-earlier": request<[kind: DraftKind], boolean>().as("wantsEarlierDrafts"),
  "drafts:take-earlier": request<[kind: DraftKind, entries: readonly DraftChange[]], void>().as("takeEarlierDrafts"),
};
