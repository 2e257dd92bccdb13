/** The models that the account gives are channels like any others, as long as somebody is signed in. */
import { copyFileSync, readFileSync, rmSync } from "node:fs";
import { diskReason, errorCode } from "@riziro/storage/files";
import type { SecretBox } from "@riziro/storage/secrets";
import { createSingleFlight } from "@riziro/storage/work";
import { isRecord, messageOf } from "@riziro/shared";
import type { Channels } from "../channels";
import type { MemberSession } from "./keeper";
import type { AskAsMember } from "./member-requests";

interface ManagedChannelsPorts {
  ask: AskAsMember;
  session: MemberSession;
  /** The list of channels is written by whoever keeps the sign-in. */
  isKeptHere(): boolean;
  store: Pick<Channels["store"], "list" | "replaceManaged" | "removeManaged" | "merge">;
  secrets: SecretBox;
  paths: { channelsPath: string; channelsBeforeSyncPath: string };
  /** Every window loads its list of channels again. */
  channelsChanged(): void;
  /** The first models that a person has shall serve agents too. */
  modelsArrived(): void;
}

const LIST_TIME_LIMIT_MS = 30_000;

export function createManagedChannels(ports: ManagedChannelsPorts) {
  const { ask, session, isKeptHere, store, secrets, paths, channelsChanged, modelsArrived } = ports;
  const syncs = createSingleFlight<boolean>();

  async function fetchAndReplace(): Promise<boolean> {
    if (!isKeptHere()) return false;
    if (!session.member()) throw new Error("渠道同步已跳过：当前团队会话已失效");
    const answer = await ask({ path: "/v1/account/channels", timeLimitMs: LIST_TIME_LIMIT_MS });
    if (!answer) throw new Error("渠道同步已跳过：请求完成时团队会话已变化");
    if (!answer.isSuccess) throw new Error(`渠道同步失败: HTTP ${answer.status}`);
    const { commercialMode, channels } = isRecord(answer.data) ? answer.data : {};
    if (commercialMode === false || !Array.isArray(channels)) return false;
    if (channels.length === 0) {
      console.info("[渠道管理] 服务端返回空渠道列表，跳过同步以保留现有渠道");
      return false;
    }
    keepCopy();
    const isNew = store.replaceManaged(channels);
    if (isNew) {
      modelsArrived();
      channelsChanged();
    }
    return isNew;
  }

  function keepCopy(): void {
    try {
      copyFileSync(paths.channelsPath, paths.channelsBeforeSyncPath);
    } catch {
      // there is nothing yet, or no room: the list itself is replaced as a whole
    }
  }

  const sync = () => syncs.run(String(session.generation()), fetchAndReplace);

  return {
    /** Throws a sentence when the service's list cannot be had. Answers whether anything was new. */
    sync,

    /** The list that is here goes on being used meanwhile, and when it fails. */
    syncSoon(): void {
      if (!session.member()?.commercialMode) return;
      sync().catch((error: unknown) =>
        console.warn("[渠道管理] 后台同步渠道失败，继续使用本地缓存:", messageOf(error)),
      );
    },

    prune(): { removed: number; error?: string } {
      try {
        const removed = store.removeManaged();
        // This copy holds the keys of what was removed.
        rmSync(paths.channelsBeforeSyncPath, { force: true });
        if (removed > 0) channelsChanged();
        return { removed };
      } catch (error) {
        return { removed: 0, error: diskReason(error) };
      }
    },

    /** What an earlier version put away when the person signed out. It stays until all of it is here again. */
    restore(accountId: string): { restored: number; error?: string } {
      const backup = `${paths.channelsPath}.logout-${encodeURIComponent(accountId).replaceAll(".", "%2E")}`;
      try {
        const before = store.list().length;
        store.merge(JSON.parse(secrets.decryptToken(readFileSync(backup, "utf8").trim())));
        const restored = store.list().length - before;
        rmSync(backup);
        console.info(`[渠道管理] 已从加密备份恢复 ${restored} 个自配渠道`);
        if (restored > 0) channelsChanged();
        return { restored };
      } catch (error) {
        if (errorCode(error) === "ENOENT") return { restored: 0 };
        const reason = error instanceof SyntaxError ? "不是完整的 JSON" : diskReason(error);
        return { restored: 0, error: `渠道备份未能恢复（已保留备份文件供抢救）: ${reason}` };
      }
    },

    /** How the account's models have answered lately; nothing while nobody can say. */
    async health(): Promise<unknown[]> {
      const answer = await ask({ path: "/v1/account/channels/health" });
      const channels = answer?.isSuccess && isRecord(answer.data) ? answer.data.channels : undefined;
      return Array.isArray(channels) ? channels : [];
    },
  };
}
