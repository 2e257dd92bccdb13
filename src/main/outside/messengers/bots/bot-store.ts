/** The bots of one platform, in a file. Their secrets leave it only for the platform itself. */
import { randomUUID } from "node:crypto";
import { isRecord } from "@riziro/shared";
import type { BotStatus, MessengerBot } from "@riziro/shared/messages";
import { createJsonDocument } from "@riziro/storage/files";
import type { SecretBox } from "@riziro/storage/secrets";

/** A bot's id becomes a part of file names. */
const BOT_ID = /^[\w-]{1,64}$/;

export interface Bot extends Omit<MessengerBot, keyof BotStatus | "hasCredentials" | "names"> {
  /** Sealed. Blank when there is none. */
  secret: string;
  /** Where its platform serves it, when that differs from bot to bot. */
  address?: string | undefined;
}

/** What is absent stays as it is, and what is there without a value goes. */
export interface GivenBot extends Omit<Bot, "id" | "allowedUserIds"> {
  /** Without one there is a new bot. */
  id?: string | undefined;
  /** In clear. Blank keeps the stored one. */
  secret: string;
  /** Absent keeps the stored ones. */
  allowedUserIds?: string[] | undefined;
}

/** For who reads one: a field that nobody reads would be lost with the next write. */
export type AllOf<Fields> = { [Name in keyof Required<Fields>]: Fields[Name] };

/** How a platform's file holds its bots. */
export interface BotFileForm {
  /** Throws when it is no such file. One of an older form is written anew. */
  read(stored: unknown): { bots: readonly Bot[]; isOldForm?: boolean };
  write(bots: readonly Bot[]): unknown;
  /** Where there can only be one. */
  onlyId?: string;
}

export interface BotStore {
  list(): readonly Bot[];
  find(id: string): Bot | undefined;
  /** Throws when there is none. */
  known(id: string): Bot;
  /** Where there can only be one: that, if there is one. */
  only(): Bot | undefined;
  save(input: GivenBot): Bot;
  change(id: string, changes: Partial<Pick<Bot, "defaultWorkspaceId" | "allowedUserIds" | "personId">>): Bot;
  remove(id: string): boolean;
  /** The bots of another computer that are not here yet, switched off: one bot must not answer from two computers. */
  newIn(packed: unknown): Bot[];
  adopt(bots: readonly Bot[]): void;
  /** Bots that have come without their secrets before get them, and are off. Answers whether there was one. */
  adoptSecrets(packed: unknown): boolean;
  secretOf(id: string): string;
}

interface BotStorePorts {
  path: string;
  /** Of the platform, for the log. */
  label: string;
  form: BotFileForm;
  secrets: SecretBox;
}

export function createBotStore({ path, label, form, secrets }: BotStorePorts): BotStore {
  /** Whose account it is can always use the bot. */
  const withOwner = ({ ownerId = "", allowedUserIds, ...bot }: Bot): Bot => ({
    ...bot,
    ...(ownerId && { ownerId }),
    allowedUserIds: [...new Set([ownerId, ...allowedUserIds])].filter(Boolean),
  });
  function read(stored: unknown): ReturnType<BotFileForm["read"]> {
    const { bots, ...about } = form.read(stored);
    return { bots: bots.map(withOwner), ...about };
  }
  const document = createJsonDocument({
    path,
    parse: read,
    initial: () => ({ bots: [] }),
    encode: ({ bots }) => JSON.stringify(form.write(bots), null, 2),
  });
  function list(): readonly Bot[] {
    const { bots, isOldForm } = document.read().value;
    if (isOldForm) {
      document.write({ bots });
      console.info(`[${label}配置] 已从 v1 迁移到 v2 多 Bot 格式`);
    }
    return bots;
  }
  const find = (id: string) => list().find((bot) => bot.id === id);
  function known(id: string): Bot {
    const bot = find(id);
    if (!bot) throw new Error(`Bot ${id} 不存在`);
    return bot;
  }
  function put(bot: Bot, options?: { dropsSecret: boolean }): Bot {
    const bots = list();
    const place = bots.findIndex(({ id }) => id === bot.id);
    document.write({ bots: place < 0 ? [...bots, bot] : bots.with(place, bot) }, options);
    return bot;
  }

  return {
    list,
    find,
    known,
    only: () => (form.onlyId === undefined ? undefined : find(form.onlyId)),
    save({ id, secret, allowedUserIds, ...given }) {
      const stored = id === undefined ? undefined : known(id);
      const account = given.account.trim();
      const twin = list().find((one) => one.enabled && one.account === account && one.id !== id);
      // Each message would reach one of the two, and nobody knows which.
      if (given.enabled && account && twin) throw new Error(`Bot「${twin.name}」已经在用这个应用，请先停用它`);
      const bot = put(
        {
          ...stored,
          ...given,
          id: stored?.id ?? form.onlyId ?? randomUUID(),
          account,
          secret: secret ? secrets.encryptToken(secret) : (stored?.secret ?? ""),
          allowedUserIds: allowedUserIds ?? stored?.allowedUserIds ?? [],
        },
        { dropsSecret: Boolean(secret && stored?.secret) },
      );
      console.info(`[${label}配置] ${stored ? `Bot "${bot.name}" 已更新` : `新 Bot "${bot.name}" 已创建 (${bot.id})`}`);
      return bot;
    },
    change: (id, changes) => put({ ...known(id), ...changes }),
    remove(id) {
      const bot = find(id);
      if (!bot) return false;
      document.write({ bots: list().filter((one) => one.id !== id) }, { dropsSecret: true });
      console.info(`[${label}配置] Bot "${bot.name}" 已删除`);
      return true;
    },
    newIn: (packed) =>
      read(packed)
        .bots.filter(
          ({ id, account }) =>
            BOT_ID.test(id) && !list().some((own) => own.id === id || (account && own.account === account)),
        )
        .map((bot) => ({ ...bot, enabled: false })),
    adopt: (bots) => document.write({ bots: [...list(), ...bots] }),
    adoptSecrets(packed) {
      const foreign = read(packed).bots;
      const before = list();
      const bots = before.map((own) => {
        const isSame = ({ id, account, address }: Bot) =>
          id === own.id && account === own.account && address === own.address;
        const secret = own.secret || foreign.find(isSame)?.secret;
        return secret && !own.secret ? { ...own, secret, enabled: false } : own;
      });
      const isNew = bots.some((bot, index) => bot !== before[index]);
      if (isNew) document.write({ bots });
      return isNew;
    },
    secretOf: (id) => secrets.decryptToken(known(id).secret),
  };
}

/** The first version of such a file held one bot and nothing else, not even its name. */
interface OlderNames {
  /** What the file calls a bot's account, and its secret. */
  account: string;
  secret: string;
  nameOfFirst: string;
}

export function usualForm(names: OlderNames = { account: "account", secret: "secret", nameOfFirst: "" }): BotFileForm {
  const { account: accountField, secret: secretField, nameOfFirst } = names;
  function botIn(stored: Record<string, unknown>): AllOf<Bot> {
    const optional = (name: string) => (typeof stored[name] === "string" && stored[name] ? stored[name] : undefined);
    const ids = Array.isArray(stored.allowedUserIds) ? stored.allowedUserIds : [];
    return {
      id: optional("id") ?? randomUUID(),
      name: optional("name") ?? nameOfFirst,
      enabled: stored.enabled === true,
      account: optional(accountField) ?? "",
      secret: optional(secretField) ?? "",
      address: optional("address"),
      ownerId: optional("ownerId"),
      defaultWorkspaceId: optional("defaultWorkspaceId"),
      defaultChannelId: optional("defaultChannelId"),
      defaultModelId: optional("defaultModelId"),
      allowedUserIds: ids.filter((id) => typeof id === "string"),
      personId: optional("personId"),
    };
  }
  return {
    read(stored) {
      if (!isRecord(stored)) throw new Error("不是 Bot 配置");
      if (stored.version === 2 && Array.isArray(stored.bots)) {
        return { bots: stored.bots.filter((bot) => isRecord(bot) && typeof bot.id === "string").map(botIn) };
      }
      return { bots: stored[accountField] ? [botIn(stored)] : [], isOldForm: true };
    },
    write: (bots) => ({
      version: 2,
      bots: bots.map(({ id, name, enabled, account, secret, ...rest }) => ({
        id,
        name,
        enabled,
        [accountField]: account,
        [secretField]: secret,
        ...rest,
      })),
    }),
  };
}
