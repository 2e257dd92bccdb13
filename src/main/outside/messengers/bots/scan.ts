/**
 * Somebody scans a code with the platform's own app, and has a bot by it. Its secret goes from the platform into the store,
 * and never through a page.
 */
import { messageOf } from "@riziro/shared";
import { messagingPlatforms } from "@riziro/shared/bots";
import type { BotScan } from "@riziro/shared/messages";
import type { Platform, ScannedBot } from "../platform";
import type { Bot, BotStore, GivenBot } from "./bot-store";

interface ScanParts {
  platform: Pick<Platform, "source" | "scan">;
  store: BotStore;
  save(bot: GivenBot): Bot;
  /** Called when the page has something else to show. */
  changed(): void;
}

export function createScan({ platform, store, save, changed }: ScanParts) {
  const name = messagingPlatforms[platform.source];
  let current: AbortController | undefined;
  let state: BotScan | undefined;
  /** The platform has made it, and the disk has not taken it. */
  let unsaved: ScannedBot | undefined;

  function show(next: BotScan | undefined): void {
    state = next;
    changed();
  }
  function end(): void {
    current?.abort();
    current = state = unsaved = undefined;
  }

  function keep(bot: ScannedBot): void {
    const before = store.only();
    save({
      ...bot,
      ...(before && { id: before.id }),
      name: `${name}助手`,
      enabled: true,
      // Who was let in by somebody else is no guest of the new owner.
      allowedUserIds: before && before.ownerId === bot.ownerId ? before.allowedUserIds : bot.allowedUserIds,
      defaultWorkspaceId: undefined,
    });
  }

  return {
    state: () => state,
    /** Answers whether there is a bot by it. One that could not be saved is not scanned again. */
    async start(): Promise<boolean> {
      if (!platform.scan) throw new Error(`${name}不能扫码连接`);
      current?.abort();
      const { signal } = (current = new AbortController());
      const showMine = (next: BotScan) => {
        signal.throwIfAborted();
        show(next);
      };
      try {
        showMine({});
        const bot =
          unsaved ??
          (await platform.scan({
            signal,
            showCode: async (url) => showMine({ code: { url, picture: await drawCode(url) } }),
            tell: (progress) => progress !== state?.progress && showMine({ ...state, progress }),
          }));
        signal.throwIfAborted();
        unsaved = bot;
        show({ ...state, isMade: true });
        keep(bot);
        end();
        changed();
        return true;
      } catch (error) {
        if (signal.aborted) return false;
        const failure = messageOf(error);
        console.error(`[${name} Bridge] 扫码连接失败:`, failure);
        // Bots that are there already still work.
        show(store.list().length > 0 ? undefined : { ...(unsaved && { isMade: true }), failure });
        throw error;
      }
    },
    cancel(): void {
      end();
      changed();
    },
    close: end,
  };
}

/** For a phone's camera, as an image address. Blank when it cannot be drawn. */
async function drawCode(text: string): Promise<string> {
  try {
    const { default: codes } = await import("qrcode");
    return await codes.toDataURL(text, { width: 280, margin: 2, errorCorrectionLevel: "M" });
  } catch (error) {
    console.warn("[Bridge] 二维码生成失败:", error);
    return "";
  }
}
