/*
 * Rewrites the paths in unsent drafts after a file or folder has moved. Drafts that could name the
 * old path are picked first, then each is split into pieces, its file mentions and quote paths are
 * mapped, and the pieces are joined again.
 */
import { chipText, draftPieces, type Chip } from "@riziro/shared/quotes";
import { desktopAPI } from "../../lib/desktop-api";
import { afterMove, joinPath, lastPartOf, pathBelow, type PathMove } from "../../lib/paths";
import type { Store } from "../core-target/core-target-atoms";
import { agentDraftsAtom, agentSessionsByIdAtom } from "./session-list";

/** What was renamed or moved has its new name in messages that are still being written. */
export async function moveMentions(store: Store, move: PathMove): Promise<void> {
  // A cheap first sieve: it may let through drafts that merely contain the same word, which
  // `withMove` then leaves as they are.
  const concerned = [...store.get(agentDraftsAtom)].filter(([, draft]) => draft.includes(lastPartOf(move.from)));
  for (const [sessionId] of concerned) {
    const workspaceId = store.get(agentSessionsByIdAtom).get(sessionId)?.workspaceId;
    const cwd = workspaceId && (await desktopAPI.getAgentSessionPath(workspaceId, sessionId));
    if (!cwd) continue;
    // The draft is read anew here, because it may have been edited or dropped during the await
    // above.
    store.set(agentDraftsAtom, (drafts) => {
      const draft = drafts.get(sessionId);
      return draft === undefined ? drafts : new Map(drafts).set(sessionId, withMove(draft, cwd, move));
    });
  }
}

function withMove(draft: string, cwd: string, move: PathMove): string {
  function pathAfterMove(path: string): string {
    const before = joinPath(cwd, path);
    const now = afterMove(move, before);
    if (now === before) return path;
    // A path that joining with `cwd` has changed was relative and stays so if it can: with `/w` as
    // `cwd`, `a/x.md` becomes `b/x.md` when `/w/a` moves to `/w/b`. Otherwise the full path is
    // given.
    return (before !== path && pathBelow(cwd, now)) || now;
  }
  function moved(chip: Chip): Chip {
    if ("quote" in chip)
      return chip.quote.path ? { quote: { ...chip.quote, path: pathAfterMove(chip.quote.path) } } : chip;
    const { kind, id } = chip.mention;
    return kind === "file" ? { mention: { kind, id: pathAfterMove(id) } } : chip;
  }
  return draftPieces(draft)
    .map((piece) => (typeof piece === "string" ? piece : chipText(moved(piece))))
    .join("");
}
