/** The sign-in as it lies on the disk: encrypted, under the id of the service that has given it. */
import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { atomicWriteFileSync, createJsonDocument, diskReason, errorCode } from "@riziro/storage/files";
import { isEncryptedToken, KeychainWaiting, type SecretBox } from "@riziro/storage/secrets";
import * as z from "zod";

const sessionSchema = z.object({
  accessToken: z.string(),
  refreshToken: z.string(),
  relayToken: z.string().optional(),
  membershipTier: z.string().default("free"),
  canSelfConfigApi: z.boolean().default(false),
  /** By this machine's clock. */
  tokenExpiresAt: z.number(),
  teamAccountId: z.string(),
  teamEmail: z.string(),
  commercialMode: z.boolean().default(false),
  isAdmin: z.boolean().default(false),
});

export type KeptSession = z.infer<typeof sessionSchema>;

const serversSchema = z.array(
  z.looseObject({ id: z.string(), name: z.string(), baseUrl: z.string(), enabled: z.boolean() }),
);

export interface SessionKeeping {
  /** That of the service which is set up. */
  current(): KeptSession | undefined;
  /** Counts at once, also when the disk refuses it: a renewal uses up the stored token. */
  keep(session: KeptSession | undefined): void;
  /** Forgets them all, also those of services that were set up before. */
  takeAll(): { baseUrl: string; accessToken: string }[];
  /** Whether it is known yet if somebody is signed in: the keychain may be locked. */
  isReadable(): boolean;
  /** Somebody else may have written the files. */
  readAgain(): void;
  /** What the disk has refused is tried again. */
  save(): void;
}

interface Ports {
  baseUrl: string;
  paths: { accountTokensPath: string; accountServersPath: string };
  secrets: SecretBox;
}

export function keepSessions({ baseUrl, paths, secrets }: Ports): SessionKeeping {
  const { accountTokensPath: path } = paths;
  const serverList = createJsonDocument({
    path: paths.accountServersPath,
    parse: serversSchema.parse,
    initial: () => [],
  });
  type Held = { servers: z.infer<typeof serversSchema>; sessions: Record<string, KeptSession> };
  /** Read once. From then on the disk only follows. */
  let held: Held | undefined;
  let isSaved = true;

  function load(): Held | undefined {
    if (held) return held;
    try {
      const bytes = readFileSync(path);
      const text = bytes.toString().trim();
      const isPlain = text.startsWith("{");
      // The first versions stored what the keychain had given them, byte for byte.
      const isBare = !isPlain && text !== "" && !isEncryptedToken(text);
      const sealed = isBare ? bytes.toString("base64") : text;
      const stored = text && (JSON.parse(isPlain ? text : secrets.decryptToken(sealed)) as object);
      held = { servers: serverList.read().value, sessions: readSessions(stored) };
      if (Object.keys(held.sessions).length > 0 && (isPlain || isBare)) {
        if (isPlain) console.info("[认证] 检测到旧明文 token 文件，将自动迁移到 AES-GCM 加密存储");
        write(held);
      }
    } catch (error) {
      const isMissing = errorCode(error) === "ENOENT";
      // Another try may succeed: the keychain is locked, or the disk is not there yet.
      if (error instanceof KeychainWaiting || (errorCode(error) && !isMissing)) return undefined;
      // What the parser says may repeat a piece of the file.
      if (!isMissing) console.warn("[认证] token 文件解密失败，已忽略，请重新登录");
      held = { servers: [], sessions: {} };
    }
    return held;
  }

  function write(next: Held): void {
    held = next;
    isSaved = false;
    try {
      serverList.write(next.servers);
      atomicWriteFileSync(path, secrets.encryptToken(JSON.stringify(next.sessions)));
      isSaved = true;
    } catch (error) {
      console.error("[认证] 写入令牌失败:", diskReason(error));
    }
  }

  const idIn = ({ servers }: Held) => servers.find((server) => server.enabled && server.baseUrl === baseUrl)?.id;

  return {
    current() {
      const held = load();
      return held?.sessions[idIn(held) ?? ""];
    },
    keep(session) {
      const { servers, sessions } = load() ?? { servers: [], sessions: {} };
      const id = idIn({ servers, sessions }) ?? randomUUID();
      const isKnown = servers.some((server) => server.id === id);
      const { [id]: _, ...others } = sessions;
      write({
        servers: isKnown ? servers : [...servers, formServer(id, baseUrl)],
        sessions: session ? { ...others, [id]: session } : others,
      });
    },
    takeAll() {
      const { servers, sessions } = load() ?? { servers: [], sessions: {} };
      write({ servers, sessions: {} });
      return servers.flatMap(({ id, baseUrl }) => {
        const session = sessions[id];
        return session ? [{ baseUrl, accessToken: session.accessToken }] : [];
      });
    },
    isReadable: () => load() !== undefined,
    readAgain() {
      held = undefined;
      isSaved = true;
    },
    save() {
      if (!isSaved) write(held!);
    },
  };
}

function readSessions(stored: object | string): Record<string, KeptSession> {
  const read = Object.entries(stored).flatMap(([id, session]) => {
    const { data } = sessionSchema.safeParse(session);
    return data ? [[id, data] as const] : [];
  });
  return Object.fromEntries(read);
}

const formServer = (id: string, baseUrl: string) => ({
  id,
  name: new URL(baseUrl).host,
  baseUrl,
  authEndpoint: "/v1/auth/login",
  syncEndpoint: "/v1/sync",
  provider: "self-hosted",
  enabled: true,
});
