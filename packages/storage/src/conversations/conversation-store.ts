import type { ConversationSearchHit } from "@riziro/shared/conversations";
import { CHAT_INLINE_PAYLOAD_MAX_LENGTH } from "@riziro/shared/limits";
import { createBlobStore, createChatPayloadCodec } from "../blobs";
import { createSingleFlight } from "../work";
import { createConversationAdoption, type ConversationAdoption } from "./adopting";
import { createConversationGrowth, type ConversationGrowth } from "./adding-messages";
import { createConversationFiles } from "./conversation-files";
import { createConversationList } from "./conversation-list";
import type { ConversationStorePorts } from "./ports";
import { createConversationReading, type ConversationReading } from "./reading";
import { listMissingConversations, rebuildConversationList } from "./rebuild-list";
import { createConversationRecords, type ConversationRecords } from "./records";
import { createConversationPruning, type ConversationPruning } from "./removing-messages";
import { searchConversations } from "./search";
import { createConversationTrees } from "./shown-branch";
import { spellOutBranches } from "./spell-out-branches";

/**
 * All Chat conversations of this computer: a list of them, and for each a log of its messages. The messages form a
 * tree, and the conversation knows which branch of it the user sees.
 *
 * What is not marked as asynchronous is done when it returns, so nothing ever comes between two steps of a change.
 */
export interface ConversationStore
  extends ConversationRecords, ConversationReading, ConversationGrowth, ConversationPruning, ConversationAdoption {
  /** The first hits in each of at most 30 conversations, the last changed first. */
  searchConversationMessages(query: string): Promise<ConversationSearchHit[]>;
  /** For another program that is to go on with them. */
  spellOutBranches(): Promise<void>;
  /** For a person whose list of conversations cannot be read any more. */
  rebuildConversationList(): Promise<void>;
  /** Lists those again that have messages and are in no list. False when there were none. */
  listMissingConversations(): Promise<boolean>;
}

export function createConversationStore(ports: ConversationStorePorts): ConversationStore {
  // Nothing that a person reads is ever cut. Long texts that were moved to blobs by others are found there.
  const codec = createChatPayloadCodec(
    createBlobStore(() => ports.blobsDir),
    { maxLength: CHAT_INLINE_PAYLOAD_MAX_LENGTH },
  );
  const files = createConversationFiles(ports.conversationsDir, codec);
  const list = createConversationList({
    path: ports.conversationsIndexPath,
    hasLogs: () => files.ids().length > 0,
  });
  const trees = createConversationTrees(list, files);
  const records = createConversationRecords(list, files, ports);
  const rebuilding = createSingleFlight<void>();

  return {
    ...records,
    ...createConversationReading(list, files, trees, codec),
    ...createConversationGrowth(list, files, trees),
    ...createConversationPruning(list, files, trees, ports),
    ...createConversationAdoption(list, files),
    searchConversationMessages: async (query) =>
      searchConversations(query, records.listConversations(true), files, codec),
    spellOutBranches: () => spellOutBranches(list, trees),
    async rebuildConversationList() {
      list.assertWritable();
      await rebuilding.run("list", () => rebuildConversationList(list, files));
    },
    async listMissingConversations() {
      list.assertWritable();
      return listMissingConversations(list, files);
    },
  };
}
