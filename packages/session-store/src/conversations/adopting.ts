import { existsSync, statSync } from "node:fs";
import type { ConversationMeta } from "@riziro/shared/conversations";
import { isSafePathSegment } from "@riziro/shared/paths";
import { putInPlace } from "../files";
import type { ConversationFiles } from "./conversation-files";
import { isConversation, type ConversationList } from "./conversation-list";
import type { ConversationStorePorts } from "./ports";

export interface ForeignConversation {
  /** As another computer has stored it. */
  meta: unknown;
  /** Where its messages lie now, and the ends that it has once had. */
  log: string;
  discarded: string;
}

export interface ConversationAdoption {
  /** Those that are new here, or have lost their messages, join the list at once with them. Answers their ids. */
  adoptConversations(given: readonly ForeignConversation[]): Promise<string[]>;
}

export function createConversationAdoption(
  list: ConversationList,
  files: ConversationFiles,
  ports: ConversationStorePorts,
): ConversationAdoption {
  return {
    async adoptConversations(given) {
      ports.assertWritable?.();
      const isNew = (id: string) => !list.all().some((known) => known.id.toLowerCase() === id.toLowerCase());
      const newcomers: ConversationMeta[] = [];
      const completed: string[] = [];
      // Logs without any list would look like a lost one.
      if (given.length > 0) list.replace(list.all());
      for (const { meta, log, discarded } of given) {
        if (!isConversation(meta) || !isSafePathSegment(meta.id)) continue;
        if (!isNew(meta.id)) {
          if (existsSync(files.logPath(meta.id)) || !statSync(log, { throwIfNoEntry: false })?.size) continue;
          await putInPlace(log, files.logPath(meta.id));
          completed.push(meta.id);
          continue;
        }
        await putInPlace(log, files.logPath(meta.id));
        await putInPlace(discarded, files.discardedPath(meta.id));
        newcomers.push(meta);
      }
      const added = newcomers.filter(({ id }) => isNew(id));
      if (added.length > 0) list.replace([...list.all(), ...added].sort((a, b) => a.createdAt - b.createdAt));
      return [...completed, ...added.map(({ id }) => id)];
    },
  };
}
