/** Conversations with models, without an agent. */
import { join } from "node:path";
import type { AgentTool } from "@riziro/agent-core/contract";
import type { PageMessages } from "@riziro/desktop";
import { createConversationStore, type ConversationStore, type NewMessage } from "@riziro/storage/conversations";
import { createGrowingReplies } from "@riziro/storage/growing-replies";
import type { ConfigLayout } from "@riziro/storage/root";
import type { SecretBox } from "@riziro/storage/secrets";
import type { ConversationMessage } from "@riziro/shared/conversations";
import type { ConversationChange } from "@riziro/shared/messages";
import type { Attachments } from "../attachments";
import type { ReplyFollower } from "./reply-audience";
import { registerChatHandlers, type RouteModel } from "./handlers";
import { createChatService, type ChatService, type ChatServicePorts } from "./service";
import { afterDivider } from "./service/history";
import { createConversationTitles } from "./service/titles";
import { createSystemPrompts, type SystemPrompts } from "./system-prompts";
import { registerSystemPromptHandlers } from "./system-prompts/handlers";
import { createChatTools, type ChatTools, type ChatToolsPorts } from "./tools";
import { registerToolHandlers, watchToolSettings } from "./tools/handlers";
import { toolForAgents } from "./tools/tool-for-agents";
import { registerWelcomeHandlers } from "./welcome";

interface ChatPorts
  extends Pick<ChatServicePorts, "channels" | "http">, Pick<ChatToolsPorts, "webSearch" | "pictures"> {
  layout: ConfigLayout;
  secrets: SecretBox;
  attachments: Attachments;
  /** Every window shows it: one of the conversations has changed, or, without one, the list must be read again. */
  listChanged(change?: ConversationChange): void;
  /** A page asked for the list, and it cannot be read. */
  listUnreadable(): void;
  /** Every window must look at the system prompts again. */
  promptsChanged(): void;
}

export interface Chat {
  readonly conversations: ConversationStore;
  /** The branch that the person sees, with whole texts, for another model: what they have cleared is not in it. */
  readForModel(conversationId: string): Promise<{ messages: readonly ConversationMessage[]; isCleared: boolean }>;
  searchAccount: ChatTools["searchAccount"];
  pictureAccount: ChatTools["pictureAccount"];
  canSearch: ChatTools["canSearch"];
  canMakePictures: ChatTools["canMakePictures"];
  mergeTools: ChatTools["merge"];
  /** Makes tools for Chat. */
  toolForAgents(): AgentTool;
  hasTool(id: string): boolean;
  mergePrompts: SystemPrompts["merge"];
  /** Returns the way to end that. */
  watchTools(messages: PageMessages): () => void;
  /** Hears what windows are told about replies that are being written. Gives the way to end that. */
  followReplies(follower: ReplyFollower): () => void;
  /** What a feature keeps for a conversation goes with it. */
  addConversationData(remove: (conversationId: string) => void): void;
  /** From now on every question is answered by the model that this names. The conversation keeps the person's choice. */
  routeModels(route: RouteModel): void;
  /** Ends every reply that is being written, and resolves when what had arrived is stored. */
  stopReplies(): Promise<void>;
  recoverReplies: ChatService["recoverReplies"];
  /** Titles of the conversations whose replies are being written. */
  titlesAtWork(): string[];
  registerHandlers(messages: PageMessages): void;
}

export function createChat(ports: ChatPorts): Chat {
  const { layout, secrets, listChanged, listUnreadable, promptsChanged, ...modelPorts } = ports;
  const { conversationsIndexPath, conversationsDir, blobsDir } = layout;
  const { attachments } = ports;
  const conversationData = [attachments.removeConversation];
  const conversations = createConversationStore({
    conversationsIndexPath,
    conversationsDir,
    blobsDir,
    deleteAttachment: attachments.remove,
    deleteConversationAttachments: (id) => conversationData.forEach((remove) => remove(id)),
  });
  const tools = createChatTools({ ...modelPorts, secrets, path: layout.chatToolsPath });
  const prompts = createSystemPrompts({ path: layout.systemPromptsPath, changed: promptsChanged });
  const growing = createGrowingReplies<NewMessage>(join(layout.growingRepliesDir, "chat"));
  const service = createChatService({ ...modelPorts, conversations, attachments, tools, growing });
  const titles = createConversationTitles({ ...modelPorts, conversations });
  let routeModel: RouteModel = (_, chosen) => chosen;
  const followers = new Set<ReplyFollower>();
  const replyTold: ReplyFollower = (...news) => followers.forEach((follower) => follower(...news));
  return {
    conversations,
    async readForModel(id) {
      const branch = await conversations.getConversationBranchFull(id);
      const messages = afterDivider(branch, conversations.getConversationMeta(id)?.contextDividers);
      return { messages, isCleared: messages.length < branch.length };
    },
    followReplies(follower) {
      followers.add(follower);
      return () => void followers.delete(follower);
    },
    addConversationData: (remove) => void conversationData.push(remove),
    routeModels: (route) => void (routeModel = route),
    searchAccount: tools.searchAccount,
    pictureAccount: tools.pictureAccount,
    canSearch: tools.canSearch,
    canMakePictures: tools.canMakePictures,
    mergeTools: tools.merge,
    toolForAgents: () => toolForAgents(tools),
    hasTool: (id) => tools.list().some(({ meta }) => meta.id === id),
    mergePrompts: prompts.merge,
    watchTools: (messages) => watchToolSettings(layout.chatToolsPath, messages),
    stopReplies: service.stopAll,
    recoverReplies: service.recoverReplies,
    titlesAtWork() {
      const atWork = new Set(service.atWork());
      if (atWork.size === 0) return [];
      return conversations.listConversations().flatMap(({ id, title }) => (atWork.has(id) ? [title] : []));
    },
    registerHandlers(messages) {
      const told = { listChanged, listUnreadable, replyTold };
      registerChatHandlers(messages, {
        conversations,
        attachments,
        service,
        titles,
        ...told,
        routeModel: (...asked) => routeModel(...asked),
      });
      registerWelcomeHandlers(messages, { attachments, conversations, listChanged });
      registerToolHandlers(messages, tools);
      registerSystemPromptHandlers(messages, prompts);
    },
  };
}
