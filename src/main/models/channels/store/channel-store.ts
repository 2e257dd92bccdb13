import { randomUUID } from "node:crypto";
import type { ChannelChanges, ChannelCreateInput } from "@riziro/shared/messages";
import { parseOAuthCredentials, subscriptionOf, type OAuthCredentials } from "@riziro/shared/providers";
import { createJsonDocument, DocumentRefusal, errorCode, onceAMoment } from "@riziro/storage/files";
import { isEncryptedToken, type SecretBox } from "@riziro/storage/secrets";
import { changeChannel, formNewChannel } from "./channel-changes";
import { checkChannelsConfig } from "./check-config";
import { withManagedChannels } from "./managed-channels";
import { hasOpenKey, migrateConfig } from "./migrate-config";
import type { ChannelsConfig, StoredChannel } from "./stored-channel";

/**
 * The ways to model providers. Every moment reads the file again. All throw when it cannot be read, and then leave every
 * byte of it where it is.
 */
export interface ChannelStore {
  list(): readonly StoredChannel[];
  find(id: string): StoredChannel | undefined;
  create(input: ChannelCreateInput): StoredChannel;
  update(id: string, changes: ChannelChanges): StoredChannel;
  remove(id: string): void;
  /** Puts the account's channels in the place of those that it gave before. Answers whether anything is new. */
  replaceManaged(offered: readonly unknown[]): boolean;
  /** Answers how many there were. */
  removeManaged(): number;
  /** Takes in what is not here yet of another computer's file, with keys that are encrypted here. */
  merge(packed: unknown): boolean;
  /** The key in clear; only for a request to the provider. A subscription has none, and this throws. */
  keyOf(channel: StoredChannel): string;
  /** Only for who renews it. */
  loginOf(channel: StoredChannel): OAuthCredentials | null;
}

export function createChannelStore({ path, secrets }: { path: string; secrets: SecretBox }): ChannelStore {
  const document = createJsonDocument<ChannelsConfig>({
    path,
    parse: checkChannelsConfig,
    initial: () => migrateConfig({ version: 1, channels: [] }, secrets),
    refusesDamaged: true,
  });

  const readOnce = onceAMoment(readNow);
  const read = () => readOnce(path);

  function readNow(): ChannelsConfig {
    let stored: ChannelsConfig;
    try {
      const { state, value } = document.read();
      if (state === "missing" || state === "damaged") return value;
      stored = value;
    } catch (error) {
      throw explain(error);
    }
    const migrated = migrateConfig(stored, secrets);
    if (migrated !== stored) keepMigrated(stored, migrated);
    return migrated;
  }

  function keepMigrated(stored: ChannelsConfig, migrated: ChannelsConfig): void {
    try {
      document.write(migrated);
      // The first write keeps the open keys as the previous version.
      if (stored.channels.some(hasOpenKey)) document.write(migrated);
      console.info("[渠道管理] 已应用渠道配置迁移或预设模型更新");
    } catch (error) {
      console.warn("[渠道管理] 写入迁移后的渠道配置失败，将继续使用内存中的迁移结果:", error);
    }
  }

  function explain(error: unknown): Error {
    const cause = error instanceof DocumentRefusal ? error.cause : error;
    if (errorCode(cause)) {
      console.error("[渠道管理] 读取配置文件失败:", cause);
      return new Error(`读取渠道配置失败，已中止操作以保留原文件。请确认 ${path} 可以读取后重试`);
    }
    // What the parser of JSON says would repeat a piece of the file.
    const reason = cause instanceof Error && !(cause instanceof SyntaxError) ? cause.message : "不是完整的 JSON";
    console.error(`[渠道管理] 读取配置文件失败：内容损坏或格式不受支持 (${reason})`);
    return new Error(`渠道配置损坏或格式不受支持，已中止操作以保留原文件。请更新 Riziro，或修复、移走 ${path} 后重试`);
  }

  function write(config: ChannelsConfig, channels: StoredChannel[]): void {
    const next = checkChannelsConfig({ ...config, channels });
    const kept = new Set(channels.map(({ apiKey }) => apiKey));
    document.write(next, { dropsSecret: config.channels.some(({ apiKey }) => !kept.has(apiKey)) });
  }

  function indexOf({ channels }: ChannelsConfig, id: string): number {
    const index = channels.findIndex((channel) => channel.id === id);
    if (index < 0) throw new Error(`渠道不存在: ${id}`);
    return index;
  }

  return {
    list: () => read().channels,
    find: (id) => read().channels.find((channel) => channel.id === id),

    create(input) {
      const config = read();
      const now = Date.now();
      const channel = formNewChannel(input, { id: randomUUID(), createdAt: now, updatedAt: now }, secrets);
      write(config, [...config.channels, channel]);
      console.info(`[渠道管理] 已创建渠道: ${channel.name} (${channel.id})`);
      return channel;
    },

    update(id, changes) {
      const config = read();
      const index = indexOf(config, id);
      const channel = changeChannel(config.channels[index]!, changes, Date.now(), secrets);
      write(config, config.channels.with(index, channel));
      console.info(`[渠道管理] 已更新渠道: ${channel.name} (${channel.id})`);
      return channel;
    },

    remove(id) {
      const config = read();
      const { name, serverManaged } = config.channels[indexOf(config, id)]!;
      if (serverManaged) throw new Error("官方同步渠道不可删除，请在账户后台管理");
      write(
        config,
        config.channels.filter((channel) => channel.id !== id),
      );
      console.info(`[渠道管理] 已删除渠道: ${name} (${id})`);
    },

    replaceManaged(offered) {
      const config = read();
      const next = withManagedChannels(config.channels, offered, secrets);
      if (next === config.channels) return false;
      write(config, [...next]);
      console.info(`[渠道管理] 已从服务端同步 ${next.length} 个渠道`);
      return true;
    },

    removeManaged() {
      const config = read();
      const own = config.channels.filter(({ serverManaged }) => !serverManaged);
      const removed = config.channels.length - own.length;
      if (removed === 0) return 0;
      write(config, own);
      console.info(`[渠道管理] 登出已移除 ${removed} 个官方渠道，保留 ${own.length} 个自配渠道`);
      return removed;
    },

    merge(packed) {
      const config = read();
      const foreign = checkChannelsConfig(packed)
        // The channels of an account come with it.
        .channels.filter(({ serverManaged }) => !serverManaged)
        .map((channel) => ({
          ...channel,
          apiKey: isEncryptedToken(channel.apiKey) ? channel.apiKey : secrets.encryptToken(channel.apiKey),
        }));
      const newcomers = foreign.filter(({ id }) => !config.channels.some((own) => own.id === id));
      // A channel may have come without its key before.
      const completed = config.channels.map((own) => {
        const same = foreign.find(({ id, baseUrl }) => id === own.id && baseUrl === own.baseUrl);
        return !own.apiKey && same?.apiKey ? { ...own, apiKey: same.apiKey } : own;
      });
      const isNew = newcomers.length > 0 || completed.some((channel, index) => channel !== config.channels[index]);
      if (isNew) write(config, [...completed, ...newcomers]);
      return isNew;
    },

    keyOf(channel) {
      if (subscriptionOf(channel)) throw new Error(`渠道「${channel.name}」使用订阅登录，没有 API Key`);
      return secrets.decryptToken(channel.apiKey);
    },
    loginOf: (channel) => parseOAuthCredentials(secrets.decryptToken(channel.apiKey)),
  };
}
