/** Versions of files that lie there no more: as they were before a turn, and what a rewind has replaced. */
import { basename, join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { fittingName, folded, openableCopy, realPathOf, writtenPath } from "@riziro/storage/files";
import type { TurnAttribution } from "@riziro/storage/shadow-git";
import { readThrough, type EveryField } from "@riziro/shared";
import type { EarlierFileRequest } from "@riziro/shared/messages";
import * as z from "zod";
import type { Sessions } from "../workplace/sessions";
import type { Captures } from "./captures";
import type { Rewind } from "./rewind";

interface EarlierFilesPorts {
  captures: Pick<Captures, "attributionsOf" | "readKept">;
  rewind: Pick<Rewind, "replacedFile">;
  sessions: Pick<Sessions, "foldersOf">;
  /** What a page may show, and housekeeping clears. */
  folder: string;
}

/**
 * The first shape that fits is taken, and zod drops unlisted keys. So `before` comes out with just
 * one key, and the handler's `in` checks can choose by it.
 */
const request = z.object({
  sessionId: z.string(),
  path: z.string(),
  before: z.union([
    z.object({ turnIds: z.array(z.string()) }),
    z.object({ at: z.number() }),
    z.object({ recoveryId: z.string() }),
  ]),
} satisfies EveryField<EarlierFileRequest>);

export function registerEarlierFiles(messages: PageMessages, ports: EarlierFilesPorts): void {
  const { captures, rewind, sessions, folder } = ports;
  async function beforeTurns(sessionId: string, path: string, isMeant: (turn: TurnAttribution) => boolean) {
    // The page knows it by the name that the agent has used.
    const real = folded(await realPathOf(writtenPath(sessions.foldersOf(sessionId).cwd, path)));
    const turns = (await captures.attributionsOf(sessionId)).filter(isMeant);
    const changes = turns.flatMap((turn) => turn.changes);
    // Both sides are folded, or the comparison could miss. When several turns are meant, the first
    // match in the order of `attributionsOf` counts.
    const named = changes.find(({ absolutePath }) => folded(absolutePath) === real);
    // If a.ts was moved to b.ts and b.ts is asked for, `named` has `movedFrom` a.ts, and the
    // change of a.ts in the same root holds the old content. Without a move nothing matches here,
    // and `named` stands.
    const former = changes.find(({ rootId, path }) => rootId === named?.rootId && path === named.movedFrom);
    const change = former ?? named;
    const [first] = change?.stepsWithDoubtful ?? change?.steps ?? [];
    // A first step without `before` means that there was no file yet, which gets its own message.
    // No change, or one without steps, gives undefined and ends in the handler's general error.
    if (first && !first.before) throw new Error("在这之前还没有这个文件");
    return first?.before ? captures.readKept(sessionId, first.before.sha) : undefined;
  }

  messages.handle("agent:get-earlier-file", async (_, sent) => {
    const { sessionId, path, before } = readThrough(request, sent, "无效的文件版本");
    // Both ends of a turn count: one from 100 to 200 is meant by `at` 100 and by 200.
    const content =
      "recoveryId" in before
        ? await rewind.replacedFile(sessionId, before.recoveryId, path)
        : await beforeTurns(sessionId, path, ({ turnId, startedAt, endedAt }) =>
            "at" in before ? before.at >= startedAt && before.at <= endedAt : before.turnIds.includes(turnId),
          );
    if (!content) throw new Error("这个文件之前的内容没有保留下来");
    return (await openableCopy(join(folder, "earlier"), fittingName(basename(path)), content)).filePath;
  });
}
