/** What a messaging platform adds to what all bots share: how its line is kept, and how its messages look. */
import type { MessagingPlatform } from "@riziro/shared/bots";
import type { AgentStreamPayload, RunCompletion } from "@riziro/shared/messages";
import type { Bot, BotFileForm } from "./bots/bot-store";
import type { Letter } from "./bots/outbox";
import type { ChatAnswer } from "./chat/answers";
import type { MessengersPorts } from "./ports";

/** What a platform is made with. */
export interface PlatformParts extends Pick<MessengersPorts, "http" | "secrets"> {
  /** Blank for the platform's own. Another one only serves who tries this out, and does all of it then. */
  address: string;
}

export interface Platform<Place extends PlatformBot = PlatformBot> {
  readonly source: MessagingPlatform;
  /** Of a session that begins with a chat's message. Without one it is named after what it is about. */
  titleOfSessions?(botName: string): string;
  /** A picture needs no words. Without it a picture waits for what its sender wants done with it. */
  readonly takesPicturesAlone?: boolean;
  /** The chat in which the person at the computer follows a session, whoever has begun what goes on there. */
  mirrorOf?(sessionId: string): { botId: string; chatId: string; title: string | undefined } | undefined;
  /** What a person is told who has left out a part of the credentials. */
  readonly incomplete: string;
  /**
   * The platform may refuse what nobody in the chat has asked for just now, and take it when they have written again.
   */
  readonly waitsForWord?: boolean;
  /** Of one message: what is longer goes in several. */
  readonly mostCharacters: number;
  /** How its file holds the bots, where that has a form of its own. */
  readonly form?: BotFileForm;
  /** Resolves with what has been proven. Takes no message from a line that is open. */
  test?(credentials: BotCredentials): Promise<string>;
  /** People can get a bot by scanning a code. Resolves when somebody has done so. */
  scan?(parts: ScanningParts): Promise<ScannedBot>;
  /** One bot's place there. It stays while lines come and go, and answers chats also while there is none. */
  connect(bot: ConnectingBot): Place;
}

export interface BotCredentials {
  /** Of the app that stands for the bot. */
  account: string;
  secret: string;
  /** Where the platform serves it, when that differs from bot to bot. */
  address?: string | undefined;
}

export interface ScanningParts {
  signal: AbortSignal;
  /** Resolves when people see it. */
  showCode(url: string): Promise<void>;
  /** How far it is, in words for the person. */
  tell(progress: string): void;
}

export type ScannedBot = Pick<Bot, "account" | "secret" | "address" | "ownerId" | "allowedUserIds">;

export interface ConnectingBot {
  credentials(): BotCredentials;
  memory: BotMemory;
  /** Who has begun the conversation in a chat. */
  ownerOf(chatId: string): string | undefined;
}

/** What a platform has to know of a bot after a restart too. It seals what is secret. */
export interface BotMemory {
  read(): Readonly<Record<string, unknown>>;
  /** What is not named stays. No message is lost because a full disk does not take this. */
  write(changes: Readonly<Record<string, unknown>>): void;
}

export interface PlatformBot {
  /** Resolves when the platform delivers messages. Rejects with what the person can do about it. */
  open(hearing: Hearing): Promise<BotLine>;
  /**
   * The whole text: what is too long for one message is split here. Where the platform can tell, it takes what has the same
   * `key` once.
   */
  say(chatId: string, text: string, key?: string): Promise<void>;
  /** From a person who may use the bot. */
  admitted?(message: HeardMessage): void;
  /** A message from its record. Undefined when nothing can be made of it. */
  read(record: unknown): HeardMessage | undefined;
  /** Without it the platform takes no files of a bot. */
  sendFile?(chatId: string, file: SentFile): Promise<void>;
  sendCard?(chatId: string, card: object, key?: string): Promise<unknown>;
  /** A command's answer as a card. Without it everybody reads text. */
  draw?(answer: ChatAnswer): object | undefined;
  /** Shows a turn while it runs. Without it, or when it rejects, the reply comes as text when there is one. */
  beginReply?(place: ReplyPlace): Promise<TurnReply>;
  /** What the agent reads, when that is more than the person has written. */
  promptFor?(message: HeardMessage, said: { text: string; attachments: string }): Promise<string>;
}

/** Words, or a card as its platform draws it. */
export type Said = string | { card: object };

export interface ReplyPlace {
  chatId: string;
  /** What it has to say in the end. */
  write(said: readonly Said[]): Letter;
  /** The message that the reply belongs to. */
  messageId?: string | undefined;
  /** Workspace and session, as they are called now. */
  heading(): string;
}

/** How a chat sees one turn. */
export interface TurnReply {
  /** Everything that the turn tells. */
  hear(payload: AgentStreamPayload): void;
  /** The chat has stopped it. What still comes is shown to nobody. */
  stopped(): void;
  /**
   * The agent has answered. Resolves when no quit can lose that. When work of its goes on in the background, it may
   * answer again.
   */
  end(completion: RunCompletion): Promise<void>;
  /** No turn came of it, and this is why. */
  refused(why: string): Promise<void>;
}

export interface BotLine {
  /** The line works, and still there is something that the person should know. */
  warning?: string | undefined;
  close(): void;
}

export interface Hearing {
  /** Never rejects. When it has resolved, the message is safe, and the platform may be told so. */
  hear(message: HeardMessage): Promise<void>;
  /** The line has ended by itself. It is opened again at once, or with a `failure` for the person, when somebody asks. */
  lost(failure?: string): void;
}

export interface HeardMessage {
  /** The platform's own: it may deliver a message twice, and none is answered twice. */
  id: string;
  chatId: string;
  /** Blank for one whom the platform does not name, and that is nobody. */
  senderId: string;
  senderName?: string | undefined;
  text: string;
  /** The message may come hours later. Absent when the platform does not say. */
  sentAt?: number | undefined;
  files: readonly HeardFile[];
  /** Of a kind that the bot cannot read: what its sender hears. Then it has neither text nor files. */
  unreadable?: string | undefined;
  /** The message that it answers, when the person has pointed at one. */
  repliesTo?: string | undefined;
  /** From this the platform can read it again after a restart. */
  record: unknown;
  /** "group" for a chat of several people. */
  chatType?: string | undefined;
  groupName?: string | undefined;
}

export interface SentFile {
  kind: HeardFile["kind"];
  name: string;
  bytes: Uint8Array;
}

export interface HeardFile {
  kind: "image" | "file";
  /** For a picture without its extension, which its bytes decide. */
  name: string;
  /** Only asked for when the sender may use the bot. */
  load(): Promise<Uint8Array>;
}
