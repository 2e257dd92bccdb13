import { statSync } from "node:fs";
import type { ConversationMeta } from "@riziro/shared/conversations";
import { isSafePathSegment } from "@riziro/shared/paths";
import { compareLogs, fileStamp, putInPlace } from "../files";
import type { ConversationFiles } from "./conversation-files";
import { isConversation, type ConversationList } from "./conversation-list";

interface ForeignConversation {
  /** As another computer has stored it. */
  meta: unknown;
  /** Where its messages lie now, and the ends that it has once had. */
  log: string;
  discarded: string;
  /** The person has packed it themselves, so it may go on with a conversation that is here. */
  isOwn: boolean;
}

interface AdoptedConversations {
  /** Of those that are new here, have their messages back, or have what was said elsewhere. */
  ids: string[];
  /** Conversations of which something stayed in the package, by their titles. */
  partedTitles: string[];
}

export interface ConversationAdoption {
  /** They join the list at once with their messages. */
  adoptConversations(given: readonly ForeignConversation[]): Promise<AdoptedConversations>;
}

export function createConversationAdoption(list: ConversationList, files: ConversationFiles): ConversationAdoption {
  const isNew = (id: string) => !list.all().some((known) => known.id.toLowerCase() === id.toLowerCase());

  /** For a conversation that is here: what the package does to it. */
  async function standOf(meta: ConversationMeta, { log, isOwn }: ForeignConversation) {
    const own = files.logPath(meta.id);
    if (!statSync(log, { throwIfNoEntry: false })?.size) return "complete";
    const relation = await compareLogs(own, log);
    return relation === "behind" && !(isOwn && meta.updatedAt > list.get(meta.id).updatedAt) ? "parted" : relation;
  }

  return {
    async adoptConversations(given) {
      list.assertWritable();
      const newcomers: ConversationMeta[] = [];
      const completed: string[] = [];
      const partedTitles: string[] = [];
      // Logs without any list would look like a lost one.
      if (given.length > 0) list.replace(list.all());
      for (const conversation of given) {
        const { meta, log, discarded } = conversation;
        if (!isConversation(meta) || !isSafePathSegment(meta.id)) continue;
        if (isNew(meta.id)) {
          await putInPlace(log, files.logPath(meta.id));
          await putInPlace(discarded, files.discardedPath(meta.id));
          newcomers.push(meta);
          continue;
        }
        const known = list.find(meta.id);
        if (!known) continue;
        const own = files.logPath(meta.id);
        const stamp = fileStamp(own);
        const stand = await standOf(meta, conversation);
        if (stand === "complete") continue;
        // Somebody may be writing there at this very moment.
        const isOutdated = () => !list.find(meta.id) || fileStamp(own) !== stamp;
        if (stand === "parted" || !(await putInPlace(log, own, { supersedes: true, isOutdated }))) {
          partedTitles.push(known.title);
          continue;
        }
        // The branch that is shown ends with a message that was not here.
        if (stand === "behind") list.change(meta.id, { ...meta, workspaceId: known.workspaceId });
        completed.push(meta.id);
      }
      const added = newcomers.filter(({ id }) => isNew(id));
      if (added.length > 0) list.replace([...list.all(), ...added].sort((a, b) => a.createdAt - b.createdAt));
      return { ids: [...completed, ...added.map(({ id }) => id)], partedTitles };
    },
  };
}
