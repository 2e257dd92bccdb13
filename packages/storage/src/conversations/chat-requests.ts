import { canonicalJson, pathFault, type ConversationMessage, type TreeMessage } from "@riziro/shared/conversations";
import type { PayloadCodec } from "../blobs";
import type { ConversationFiles } from "./conversation-files";
import type { ConversationList } from "./conversation-list";
import type { ConversationTrees } from "./shown-branch";
import type { StoredTree } from "./stored-tree";

/** A question that is asked once, however often it arrives. Only a Core takes such: a desktop hears at once what came of it. */
export interface ChatRequestRecord {
  userMessage: ConversationMessage;
  beforeActivePath: string[];
  /** Ends with the user's message. */
  afterActivePath: string[];
  /** The request brought the user's message and did not find it stored. */
  ownsUserNode: boolean;
  /** The id that the reply will have. */
  assistantMessageId: string;
}

/** Each step can be repeated: the second time it finds what the first one stored. */
export interface ChatRequests {
  /** Puts the user's message on the active branch. */
  admitChatRequest(id: string, request: ChatRequestRecord): void;
  /** Puts the reply behind it. */
  commitChatAssistantReply(id: string, request: ChatRequestRecord, reply: ConversationMessage): void;
}

export function createChatRequests(
  list: ConversationList,
  files: ConversationFiles,
  trees: ConversationTrees,
  codec: PayloadCodec<ConversationMessage>,
): ChatRequests {
  function open(id: string): StoredTree & { path: string[] } {
    list.assertWritable();
    const tree = trees.treeOf(id);
    if (tree.hasRepeatedIds) throw new Error("Chat消息ID重复");
    if (!list.find(id)) throw new Error("Chat对话不存在");
    return { ...tree, path: trees.shownBranch(id).places.map((place) => place.id) };
  }

  /** False when the message is not stored yet. */
  function isStored(id: string, tree: StoredTree, message: ConversationMessage, conflict: string): boolean {
    const place = tree.messages.get(message.id);
    if (!place) return false;
    const written: unknown = JSON.parse(codec.serialize({ kind: "chat", id }, message));
    const [stored] = trees.textsOf(id, [place]);
    if (canonicalJson(stored) !== canonicalJson(written)) throw new Error(conflict);
    return true;
  }

  return {
    admitChatRequest(id, { userMessage, beforeActivePath, afterActivePath, ownsUserNode }) {
      const tree = open(id);
      if (!isOneOf(tree.path, beforeActivePath, afterActivePath)) throw new Error("Chat分支已变化");
      const isKnown = isStored(id, tree, userMessage, "Chat稳定消息ID内容冲突");
      if (!isKnown && !ownsUserNode) throw new Error("Chat pending消息已丢失");
      const messages = new Map<string, TreeMessage>(tree.messages).set(userMessage.id, userMessage);
      if (pathFault(messages, afterActivePath)) throw new Error("Chat准入路径不连续");
      if (!isKnown) files.log(id).append(userMessage);
      trees.showBranch(id, { tail: afterActivePath.at(-1)!, length: afterActivePath.length });
    },

    commitChatAssistantReply(id, { userMessage, afterActivePath, assistantMessageId }, reply) {
      const tree = open(id);
      const isExpected =
        reply.id === assistantMessageId && reply.parentId === userMessage.id && reply.role === "assistant";
      if (!isExpected) throw new Error("Chat assistant身份冲突");
      const target = [...afterActivePath, reply.id];
      if (!isOneOf(tree.path, afterActivePath, target)) throw new Error("Chat请求尾节点已变化");
      if (!isStored(id, tree, reply, "Chat稳定assistant ID内容冲突")) files.log(id).append(reply);
      trees.showBranch(id, { tail: reply.id, length: target.length });
    },
  };
}

function isOneOf(path: string[], ...candidates: string[][]): boolean {
  return candidates.some((candidate) => canonicalJson(candidate) === canonicalJson(path));
}
