/** What a messaging platform adds to what all bots share: how its line is kept, and how its messages look. */
import type { MessagingPlatform } from "@riziro/shared/messages";

export interface Platform {
  readonly source: MessagingPlatform;
  /** As people and the log call it. */
  readonly label: string;
  /** Of a session that begins with a chat's message. Without one it is named after what it is about. */
  titleOfSessions?(botName: string): string;
  /** What a person is told who has left out a part of the credentials. */
  readonly incomplete: string;
  /** Resolves with what has been proven. Takes no message from a line that is open. */
  test(credentials: BotCredentials): Promise<string>;
  /** One bot's place there. It stays while lines come and go, and answers chats also while there is none. */
  join(credentials: () => BotCredentials): PlatformBot;
}

export interface BotCredentials {
  /** Of the app that stands for the bot. */
  account: string;
  secret: string;
}

export interface PlatformBot {
  /** Resolves when the platform delivers messages. Rejects with what the person can do about it. */
  open(hearing: Hearing): Promise<BotLine>;
  /** The whole text: what is too long for one message is split here. */
  say(chatId: string, text: string): Promise<void>;
}

export interface BotLine {
  close(): void;
}

export interface Hearing {
  /** Never rejects. When it has resolved, the message is safe, and the platform may be told so. */
  hear(message: HeardMessage): Promise<void>;
  /** The line has ended by itself. */
  lost(): void;
}

export interface HeardMessage {
  /** The platform's own: it may deliver a message twice, and none is answered twice. */
  id: string;
  chatId: string;
  /** Blank for one whom the platform does not name, and that is nobody. */
  senderId: string;
  senderName?: string | undefined;
  text: string;
  files: readonly HeardFile[];
}

export interface HeardFile {
  kind: "image" | "file";
  /** For a picture without its extension, which its bytes decide. */
  name: string;
  /** Only asked for when the sender may use the bot. */
  load(): Promise<Uint8Array>;
}
