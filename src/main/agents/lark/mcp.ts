/** The official server of agent tools. Its entry in a workspace names no secret: the process gets that from here. */
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@riziro/shared";
import { startProcess } from "@riziro/desktop/processes";
import { createJsonDocument } from "@riziro/storage/files";
import type {
  ConnectionTestResult,
  LarkLoginStart,
  LarkMcpStatus,
  McpServerEntry,
  ShownMcpEntry,
} from "@riziro/shared/messages";
import { createLogin } from "./login";
import type { LarkPorts } from "./ports";
import { addressesIn, cleaned } from "./printed";

/**
 * The key of the entry in a workspace's list. Another server may stand under the same key, so both
 * enable and disable look at what the entry runs before they change it.
 */
const SERVER = "lark-mcp";
const PROGRAM = ["-y", "@larksuiteoapi/lark-mcp"];
const TOOLS = "preset.light,preset.doc.default,preset.base.default,preset.base.batch";
const serving = (tools: string) => [
  ...PROGRAM,
  "mcp",
  "--oauth",
  "--token-mode",
  "user_access_token",
  "--tools",
  tools,
];
/**
 * What new entries run, and what the connection test starts. isManaged compares the whole argument
 * list, in order, with SERVES. If this list changes, the previous one has to join SERVES, or
 * entries already saved are no longer recognised: they get no credentials, and disable refuses
 * them.
 */
const SERVE = serving(`${TOOLS},preset.calendar.default`);
/** Entries of earlier versions have no calendar. */
const SERVES = [SERVE, serving(TOOLS)];
const LOGIN_MS = 90_000;
const TEST_MS = 20_000;
/** The first time it is fetched, which takes longer than it may think. */
const FETCH_MS = 120_000;
const NOT_CONFIGURED = "Configure Lark MCP App ID and App Secret first";

const managedEntry = { type: "stdio", command: "npx", args: SERVE, enabled: true, isBuiltin: true } as const;
/** By what it runs: a project's file says nothing of whose a server is, and whatever else it runs gets no secret. */
const isManaged = (entry: ShownMcpEntry | McpServerEntry | undefined): boolean =>
  entry?.type === "stdio" &&
  entry.command === managedEntry.command &&
  SERVES.some((args) => isDeepStrictEqual([...(entry.args ?? [])], args));

interface LarkMcpConfig {
  /**
   * readConfig accepts 1 as well but hands on 2, so an older file is written in the new form with
   * the next save.
   */
  version: 2;
  appId: string;
  /**
   * Turned back into plain text only in credentials(), whose result goes into the environment of a
   * process.
   */
  encryptedAppSecret: string;
  configuredAt: number;
  /**
   * A note kept by bind. What status reports comes from the workspaces' own lists instead.
   */
  enabledWorkspaceSlugs: string[];
}

/**
 * Anything that is not a record is read as an empty one and then refused for lack of a version. A
 * missing workspace list counts as empty, but null is refused, because the default replaces
 * undefined alone.
 */
function readConfig(stored: unknown): LarkMcpConfig {
  const {
    version,
    appId,
    encryptedAppSecret,
    configuredAt,
    enabledWorkspaceSlugs = [],
  } = isRecord(stored) ? stored : {};
  const isList =
    Array.isArray(enabledWorkspaceSlugs) && enabledWorkspaceSlugs.every((slug) => typeof slug === "string");
  if (
    !(version === 1 || version === 2) ||
    !(typeof appId === "string" && typeof encryptedAppSecret === "string" && typeof configuredAt === "number" && isList)
  ) {
    throw new Error("不是 Lark MCP 配置");
  }
  return {
    version: 2,
    appId,
    encryptedAppSecret,
    configuredAt,
    enabledWorkspaceSlugs: enabledWorkspaceSlugs as string[],
  };
}

export function createLarkMcp(ports: LarkPorts) {
  const { configPath: path, homeDir: cwd, secrets, servers, listWorkspaces, programEnvironment, windows } = ports;
  // Undefined stands for "nothing configured yet", and the methods below answer that case without
  // failing.
  const document = createJsonDocument<LarkMcpConfig | undefined>({ path, parse: readConfig, initial: () => undefined });
  const config = () => document.read().value;
  const knows = (slug: string) => listWorkspaces().some((workspace) => workspace.slug === slug);
  // The slug is taken out before it is added, so enabling twice notes it once: with ["a", "b"],
  // switching "a" on gives ["b", "a"]. Without a configuration there is nowhere to note it, and
  // nothing happens.
  function bind(slug: string, isOn: boolean): void {
    const stored = config();
    if (!stored) return;
    const others = stored.enabledWorkspaceSlugs.filter((one) => one !== slug);
    document.write({ ...stored, enabledWorkspaceSlugs: isOn ? [...others, slug] : others });
  }
  /** As its own list says: what is noted here lacks those of earlier versions. */
  async function isUsedIn(slug: string): Promise<boolean> {
    // A project's folder may be away.
    const shown = await servers.show(slug).catch(() => undefined);
    // A list that could not be read leaves this undefined, which counts as not in use.
    const entry = shown?.servers[SERVER];
    return isManaged(entry) && entry?.enabled === true;
  }
  // Read and decrypted at each call, so newly saved credentials reach the next process that
  // starts. Undefined while nothing is configured.
  function credentials(): { APP_ID: string; APP_SECRET: string } | undefined {
    const stored = config();
    return stored && { APP_ID: stored.appId, APP_SECRET: secrets.decryptToken(stored.encryptedAppSecret) };
  }
  const login = createLogin({
    timeLimitMs: LOGIN_MS,
    tell: (event) => windows.sendToAll("lark:mcp-login-event", event),
    // The login passes everything printed so far, so the words and the address may arrive in
    // separate pieces. Until the words appear, addresses are ignored; afterwards the last one
    // counts.
    addressIn: (output) => (/authorization url/i.test(output) ? addressesIn(output).at(-1) : undefined),
    texts: {
      running: "Lark MCP OAuth login is already running",
      started: "Lark MCP OAuth 登录已启动",
      address: "在浏览器中完成 Lark MCP 用户授权",
      completed: "Lark MCP 用户授权已完成",
      failed: "Lark MCP 用户授权未完成；请检查应用回调地址、权限与网络",
      notStarted: "无法启动 Lark MCP OAuth 登录",
      tooLate: "Lark MCP 用户授权超时，请重试",
    },
  });

  /** Not where a project could have a program of the same name. */
  const place = async (given: NonNullable<ReturnType<typeof credentials>>) => ({
    cwd,
    env: { ...(await programEnvironment()), ...given },
  });
  /** The clock of a login or a test must not run while the program is still being fetched. */
  async function fetchProgram(env: Readonly<Record<string, string | undefined>>): Promise<void> {
    // Asking for the version makes npx fetch the package without starting the server or a login.
    // The exit code is not looked at, so this rejects when the process cannot be started, but not
    // because the program ended badly.
    const program = await startProcess("npx", [...PROGRAM, "--version"], { cwd, env });
    program.stdin.end();
    // Both outputs are drained, since a program can block once a pipe that nobody reads is full.
    program.stdout.resume();
    program.stderr.resume();
    const timer = setTimeout(() => void program.stop(), FETCH_MS);
    await program.exited.finally(() => clearTimeout(timer));
  }

  return {
    cancelLogin: login.cancel,
    // Credentials are looked up only after the entry has been recognised by its command and
    // arguments. For any other entry, and before configuration, the result is undefined.
    placeOfServer(entry: McpServerEntry): { cwd: string; env: Record<string, string> } | undefined {
      const given = isManaged(entry) ? credentials() : undefined;
      return given && { cwd, env: given };
    },
    async status(): Promise<LarkMcpStatus> {
      const { appId = null, configuredAt = null } = config() ?? {};
      const slugs = listWorkspaces().map(({ slug }) => slug);
      // The answers come in the order of the slugs, which the filter by index relies on: ["a",
      // "b"] with [false, true] leaves ["b"]. A workspace whose list cannot be read gives false,
      // so it does not spoil the whole status.
      const uses = await Promise.all(slugs.map(isUsedIn));
      const enabledWorkspaceSlugs = slugs.filter((_, index) => uses[index]);
      return { isConfigured: appId !== null, appId, configuredAt, enabledWorkspaceSlugs };
    },

    saveCredentials(input: unknown): ConnectionTestResult {
      // Whatever is missing or not a string becomes an empty string, which the checks below
      // refuse.
      const [appId, appSecret] = ["appId", "appSecret"].map((name) => {
        const value = isRecord(input) ? input[name] : undefined;
        return typeof value === "string" ? value.trim() : "";
      });
      if (!/^cli_[A-Za-z0-9]+$/.test(appId!)) return { success: false, message: "App ID format invalid" };
      if (!appSecret) return { success: false, message: "App Secret is required" };
      try {
        // New credentials replace the old ones, but the noted workspaces are carried over.
        const enabledWorkspaceSlugs = config()?.enabledWorkspaceSlugs ?? [];
        const encryptedAppSecret = secrets.encryptToken(appSecret);
        const next = {
          version: 2,
          appId: appId!,
          encryptedAppSecret,
          configuredAt: Date.now(),
          enabledWorkspaceSlugs,
        } as const;
        document.write(next, { dropsSecret: true });
        return { success: true, message: "Lark MCP credentials saved securely" };
      } catch (error) {
        console.warn("[Lark] MCP 凭证没能保存:", error);
        return { success: false, message: "Unable to save Lark MCP credentials" };
      }
    },

    async enable(slug: string): Promise<ConnectionTestResult & { workspaceSlug?: string }> {
      if (!knows(slug)) return { success: false, message: "Workspace not found" };
      if (!config()) return { success: false, message: NOT_CONFIGURED };
      try {
        const seen = await servers.show(slug);
        const { [SERVER]: existing } = seen.servers;
        // Caught below, so the page gets this text as the message of a failed result.
        if (existing && !isManaged(existing)) throw new Error("An unrelated lark-mcp entry already exists");
        // The managed fields come last and win: an entry without the calendar gets the current
        // arguments, and one that was switched off is on again. Other fields of the existing entry
        // stay.
        const next = { ...seen.servers, [SERVER]: { ...existing, ...managedEntry } };
        await servers.save(slug, { ...seen, servers: next }, seen);
        // Noted only after the save has succeeded, so a failed save leaves the note as it was.
        bind(slug, true);
        return { success: true, message: "Official Lark MCP enabled for this workspace", workspaceSlug: slug };
      } catch (error) {
        return { success: false, message: (error as Error).message || "Unable to enable Lark MCP" };
      }
    },
    // Unlike enable, this asks for no configuration, so an entry can be removed without
    // credentials.
    async disable(slug: string): Promise<ConnectionTestResult & { workspaceSlug?: string }> {
      if (!knows(slug)) return { success: false, message: "Workspace not found" };
      try {
        const seen = await servers.show(slug);
        const { [SERVER]: existing, ...others } = seen.servers;
        if (existing && !isManaged(existing)) {
          return { success: false, message: "Existing lark-mcp entry is not managed by Riziro" };
        }
        // With no entry there is nothing to save, but the note is still cleared below and the
        // result is a success.
        if (existing) await servers.save(slug, { ...seen, servers: others }, seen);
        bind(slug, false);
        const message = existing
          ? "Lark MCP disabled for this workspace"
          : "Lark MCP is not enabled for this workspace";
        return { success: true, message, workspaceSlug: slug };
      } catch (error) {
        console.warn("[Lark] MCP 没能停用:", error);
        return { success: false, message: "Unable to disable Lark MCP" };
      }
    },

    async startLogin(): Promise<LarkLoginStart> {
      const given = credentials();
      if (!given) return { started: false, message: NOT_CONFIGURED };
      // The fetch runs inside the login's preparation, so a second login is refused meanwhile, and
      // after a cancel the login program is not started.
      return login.start(async () => {
        const where = await place(given);
        // A failed fetch does not end the login: its own start is still tried and reports what
        // goes wrong. In test the same failure ends the test.
        await fetchProgram(where.env).catch(() => {});
        return { command: "npx", args: [...PROGRAM, "login"], ...where };
      });
    },

    /** The server is started as agents would, and greeted. */
    async test(): Promise<ConnectionTestResult> {
      const given = credentials();
      if (!given) return { success: false, message: NOT_CONFIGURED };
      try {
        const where = await place(given);
        await fetchProgram(where.env);
        const message = await greet(await startProcess("npx", SERVE, where));
        // Success is read from the start of the sentence, so the wording in greet and this prefix
        // have to change together.
        return { success: message.startsWith("Official Lark MCP handshake"), message };
      } catch (error) {
        return { success: false, message: cleaned((error as Error).message) || "Unable to start Lark MCP" };
      }
    },
  };
}

/**
 * Sends one initialize request and takes whichever comes first: an answer with a server name, the
 * end of the process, or the time limit. Each gives a sentence and none rejects by itself.
 */
async function greet(program: Awaited<ReturnType<typeof startProcess>>): Promise<string> {
  const clientInfo = { name: "Riziro connection test", version: "1.0.0" };
  const params = { protocolVersion: "2025-03-26", capabilities: {}, clientInfo };
  // The server reads one message per line, so the line break is needed. The id is the one that
  // serverNameIn looks for.
  program.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", id: 1, method: "initialize", params })}\n`);
  program.stderr.resume();
  let output = "";
  const answered = new Promise<string>((resolve) => {
    program.stdout.on("data", (chunk: Buffer) => {
      output += chunk.toString();
      const name = serverNameIn(output);
      if (name) resolve(`Official Lark MCP handshake succeeded (${name})`);
    });
  });
  const ended = program.exited.then(({ exitCode }) =>
    exitCode === 0
      ? "Lark MCP stopped before responding to the handshake"
      : "Lark MCP failed to start; check the App ID, App Secret, network, and app permissions",
  );
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<string>((resolve) => {
    timer = setTimeout(() => resolve("Lark MCP connection test timed out"), TEST_MS);
  });
  try {
    // The server's name comes from the program's own output, so the sentence is cleaned too.
    return cleaned(await Promise.race([answered, ended, late]));
  } finally {
    clearTimeout(timer);
    // The server would otherwise go on waiting for requests after it has answered or run out of
    // time.
    void program.stop();
  }
}

/** From its whole line: it comes in pieces. */
function serverNameIn(output: string): string | undefined {
  // What follows the last line break may be half a message and is left for the next call. With one
  // full line and the start of another, only the first is read.
  for (const line of output.split("\n").slice(0, -1)) {
    if (!line.includes('"id":1')) continue;
    try {
      const { result } = JSON.parse(line) as { result?: { serverInfo?: { name?: string } } };
      // An answer without a name gives undefined, and greet goes on waiting.
      return result?.serverInfo?.name;
    } catch {
      continue;
    }
  }
  return undefined;
}
