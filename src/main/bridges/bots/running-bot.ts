/** One bot: its line to the platform, who has tried to use it, and its chats. */
import type { BotStatus, RefusedSender } from "@riziro/shared/messages";
import { createChats } from "../chat";
import type { BotLine, BotMemory, HeardMessage, Platform, PlatformBot } from "../platform";
import type { BridgesPorts } from "../ports";
import type { Bindings } from "./bindings";
import type { BotStore } from "./bot-store";
import type { Inbox } from "./inbox";

const MOST_REFUSED = 20;

export type RunningBot<Place extends PlatformBot> = ReturnType<typeof createRunningBot<Place>>;

interface RunningBotParts<Place extends PlatformBot> {
  ports: BridgesPorts;
  platform: Platform<Place>;
  store: BotStore;
  bindings: Bindings;
  inbox: Inbox;
  memory: BotMemory;
  changed(): void;
}

export function createRunningBot<Place extends PlatformBot>(id: string, parts: RunningBotParts<Place>) {
  const { ports, platform, store, bindings, inbox, memory, changed } = parts;
  // Looked up anew at each call, so a changed bot is seen without making this object again.
  const bot = () => store.known(id);
  const log = (text: string) => console.info(`[${platform.label} Bridge/${store.find(id)?.name ?? id}] ${text}`);
  const place = platform.join({
    credentials: () => ({ account: bot().account, address: bot().address, secret: store.secretOf(id) }),
    memory,
    ownerOf: (chatId) => bindings.get(chatId)?.userId,
  });
  const refused = new Map<string, RefusedSender>();
  const chats = createChats({
    ...{ ports, platform, place, bot, bindings, inbox, log },
    setDefaultWorkspace: (defaultWorkspaceId) => void store.change(id, { defaultWorkspaceId }),
    refused({ senderId: userId, senderName: name }: HeardMessage) {
      log(`已忽略未获允许的发送者: ${name ?? ""} (${userId || "平台没有给出 ID"})`);
      if (userId === "") return;
      // Deleting first moves a sender who tries again to the end of the Map. The first key is then
      // the one silent for longest, and that one goes when a 21st comes.
      refused.delete(userId);
      refused.set(userId, { userId, name: name?.slice(0, 60), at: Date.now() });
      if (refused.size > MOST_REFUSED) refused.delete(refused.keys().next().value!);
      changed();
    },
  });

  let state: Pick<BotStatus, "status" | "connectedAt" | "errorMessage" | "warningMessage"> = { status: "disconnected" };
  let line: BotLine | undefined;
  /** Of the latest start or stop: what an earlier one still brings is too late. */
  let order = {};
  function show(next: typeof state): void {
    state = next;
    changed();
  }
  // The object returned is empty and serves only by its identity. Each call makes the earlier ones
  // stale, which is how a start learns that it was overtaken.
  function closeLine(): object {
    line?.close();
    line = undefined;
    return (order = {});
  }

  function fail(errorMessage: string): void {
    show({ status: "error", errorMessage });
    log(`连接失败: ${errorMessage}`);
  }

  async function start(): Promise<void> {
    // An open line is closed before the new one is asked for. Of two starts in a row, only the
    // second still finds its object in order.
    const mine = closeLine();
    show({ status: "connecting" });
    try {
      const opened = await place.open({
        hear: chats.hear,
        lost(failure) {
          // A line that was closed or replaced may still report its loss; that must not disturb
          // the present one.
          if (order !== mine) return;
          if (failure !== undefined) {
            // With a failure given, the bot stays in error and is not restarted here. Without one
            // it connects again at once.
            closeLine();
            return fail(failure);
          }
          log("连接已断开，正在重新连接");
          start().catch(() => {}); // shown, and tried again by the health check
        },
      });
      // Overtaken while opening: this line was never stored, so closeLine could not reach it, and
      // it has to be closed here.
      if (order !== mine) return opened.close();
      line = opened;
      chats.resume();
      show({ status: "connected", connectedAt: Date.now(), warningMessage: opened.warning });
      log("连接已建立");
    } catch (error) {
      // An overtaken start ends quietly, since its error would cover the state of the later one. A
      // current one shows the error and also throws it to the caller.
      if (order !== mine) return;
      fail(error instanceof Error ? error.message : String(error));
      throw error;
    }
  }

  return {
    place,
    start,
    /** A turn that a chat has begun goes on, and its reply still arrives. */
    stop(): void {
      closeLine();
      show({ status: "disconnected" });
      log("已停止");
    },
    // Unlike stop, this ends the chats too and leaves the shown state as it is.
    close(): void {
      closeLine();
      chats.close();
    },
    // The Map runs from the oldest attempt to the latest, so it is reversed to put the latest
    // first.
    status: (): BotStatus => ({
      ...state,
      activeBindings: bindings.list().length,
      refusedSenders: [...refused.values()].reverse(),
    }),
    /** They may use it now. */
    admitted(userIds: readonly string[]): void {
      for (const userId of userIds) refused.delete(userId);
      changed();
    },
  };
}
