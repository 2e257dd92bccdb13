/**
 * A way to this desktop from anywhere, over the person's own server: the tunnel program (frp) connects them. Only an
 * official release whose digest matches is ever run, and it ends with Riziro.
 */
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import type { DesktopWindow } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import { atomicWriteFile, atomicWriteFileSync } from "@riziro/storage/files";
import type { SecretBox } from "@riziro/storage/secrets";
import { createKeyedQueue } from "@riziro/storage/work";
import { isRecord } from "@riziro/shared";
import type { TunnelAction, TunnelAnswers, TunnelSettings, TunnelStatus } from "@riziro/shared/messages";
import type { ConnectionEndpoint } from "@riziro/shared/phone";
import { createTlsIdentityStore, type TlsIdentity } from "../certificates/tls-identity";
import { socketUrl } from "../profile";
import { createTunnelClient, type StartGuarded } from "./client";
import { createControlIdentity } from "./control-identity";
import { deploymentFiles, deployCommand, serverArchivesOf, tomlText } from "./deployment";
import { createInstallation } from "./installation";
import { probe } from "./probe";
import { createReleases, type ReleasePlaces } from "./releases";
import { validateTunnelSettings } from "./settings";
import { createTunnelStore } from "./store";

export interface TunnelPorts {
  /** For settings, programs and the control link; and for the key that phones pin. */
  folders: { tunnel: string; tls: string };
  secrets: SecretBox;
  http(): HttpClient;
  releases: ReleasePlaces;
  startProcess: StartGuarded;
  tellPerson(title: string, body: string): void;
  /** Its status is another one. */
  changed(): void;
  copy(text: string): Promise<void>;
  askWhereToSave(window: DesktopWindow, suggestedPath: string): Promise<string | undefined>;
  service: {
    /** Undefined while phones cannot connect. */
    port(): number | undefined;
    token(): string | undefined;
    deviceId(): string;
    revokeCode(): void;
    /** Where the tunnel leads to when phones pin our own key. */
    openEnd(identity: TlsIdentity): Promise<{ port: number; close(): void }>;
  };
}

const OFF = "请先开启移动模式";
const RETRY_MS = 60_000;

/**
 * Saving, starting, stopping, rolling back and regenerating are queued in `shifts` under one key,
 * so that none of them meets another halfway. `save` queues itself, so actions await it before
 * they queue their own work, not within it.
 */
export function createTunnel(ports: TunnelPorts) {
  const { folders, secrets, service } = ports;
  const store = createTunnelStore(folders.tunnel, secrets);
  const control = createControlIdentity(join(folders.tunnel, "control"), secrets);
  const keys = createTlsIdentityStore(folders.tls, secrets);
  const client = createTunnelClient(ports.startProcess, ports.changed);
  const shifts = createKeyedQueue();
  // Made anew for each use, so that the HTTP client is the one that the port gives at that moment.
  const releases = () => createReleases(ports.http(), ports.releases);
  const installation = createInstallation({
    folder: folders.tunnel,
    store,
    releases,
    places: ports.releases,
    isInUse: client.isBusy,
  });
  // Empty until `check` has asked. The first entry is shown as the recommended version, so the
  // order of the release list counts.
  let available: string[] = [];
  // The local listener for pinned mode, opened by `startAnew` and closed by `stop`. `publicPlace`
  // reads the pin and certificate from it, so without it there is no pinned address to give.
  let end: { identity: TlsIdentity; close(): void } | undefined;
  /** Why it did not come back by itself. */
  let failure: string | null = null;
  let retry: NodeJS.Timeout | undefined;
  // Set during the whole of `start`, including the moment when the former client has been stopped
  // and the new one is not there yet. `endpoint` relies on it.
  let isStarting = false;
  /** Where phones find this desktop since the last start, unless the person has ended or changed that. */
  let lastEndpoint: ConnectionEndpoint | undefined;

  function status(): TunnelStatus {
    const shown = store.shown();
    // One entry is enough to make the readiness "draft". The public address is only asked for in
    // system mode; pinned mode builds its own from the server's address and port.
    const missing = [
      ...(shown?.settings.serverAddr ? [] : ["服务器地址"]),
      ...(shown?.hasToken ? [] : ["Token"]),
      ...(shown?.settings.publicMode === "system" && !shown.settings.publicUrl ? ["公网 WSS 地址"] : []),
    ];
    const { running, pid, error, log } = client.state();
    // An error of the client itself goes before `failure`, which holds only what an automatic
    // start has run into.
    return {
      installedVersion: store.installed()?.version ?? null,
      previousVersion: store.installed()?.previous?.version ?? null,
      config: shown?.settings ?? null,
      tokenConfigured: shown?.hasToken ?? false,
      missing,
      serverCertificateDaysLeft: control.serverDaysLeft() ?? null,
      readiness: missing.length > 0 ? "draft" : "tunnel_ready",
      generated: { token: shown?.hasToken ?? false, controlCa: control.hasMaterial() },
      availableVersions: available,
      recommendedVersion: available[0] ?? null,
      running,
      pid,
      log,
      error: error ?? failure,
    };
  }

  // The timer goes first, so that no retry brings the tunnel back. `lastEndpoint` is left alone,
  // since a restart also passes through here; whoever ends the tunnel for good clears it. Callers
  // that still want automatic starts call `keepTrying` afterwards.
  async function stop(): Promise<void> {
    clearTimeout(retry);
    failure = null;
    end?.close();
    end = undefined;
    await client.stop();
  }

  async function save(given: unknown): Promise<void> {
    if (!isRecord(given)) throw new Error("配置无效");
    await shifts.run("", async () => {
      installation.assertIdle();
      // An empty token means "keep the one there is": with "abc" stored, saving "" stores "abc"
      // again. With none stored it stays empty, and `ensureMaterial` makes one later.
      const settings = validateTunnelSettings({
        ...given,
        authToken: given.authToken || store.load()?.authToken || "",
      });
      if (settings.authToken && settings.authToken === service.token()) {
        throw new Error("FRP Token 不能复用远控 Token");
      }
      // Settings are validated before this, so a refused input leaves a running tunnel as it is. A
      // valid one ends it; `keepTrying` below starts it again only after its delay, and only if
      // the settings ask for that.
      await stop();
      lastEndpoint = undefined;
      store.save({ ...settings, trustedCaFile: control.hasMaterial() ? control.caCertPath : settings.trustedCaFile });
      keepTrying();
    });
  }

  // Completes the saved settings with a token and the control certificates, and saves them again.
  // What exists is kept, so repeated calls do not change the token. With `force` the stored token
  // is not read at all, and a new one takes its place.
  function ensureMaterial({ force = false, isForServer = false } = {}) {
    // What is to be replaced may not be readable any more.
    const known = force ? undefined : store.load();
    const settings = known ?? store.shown()?.settings;
    if (!settings) throw new Error("请先保存 FRP 配置");
    if (!settings.serverAddr) throw new Error("请先填写 FRP 服务器公网 IP/域名");
    const material = control.ensure(settings.serverAddr, { force, isForServer });
    // 32 random bytes give a token of 64 hexadecimal digits.
    const authToken = known?.authToken || randomBytes(32).toString("hex");
    const config: TunnelSettings = { ...settings, authToken, trustedCaFile: control.caCertPath };
    store.save(config);
    return { config, material };
  }

  // The digests come from the release itself, so this needs the network. The error keeps its cause
  // and says why there are no instructions without it.
  async function serverArchives(version: string) {
    const release = await releases()
      .of(version)
      .catch((cause: unknown) => {
        const why = `无法获取官方 frp ${version} 的归档 SHA256 摘要；部署指令必须自带官方校验，请联网后重试`;
        throw new Error(why, { cause });
      });
    return serverArchivesOf(release, ports.releases.downloads);
  }
  async function instructions(): Promise<string> {
    const { config, material } = ensureMaterial({ isForServer: true });
    return deployCommand(config, material, await serverArchives(config.serverVersion));
  }

  // The flag is cleared after a failure too; otherwise `endpoint` would go on offering an address
  // that nothing is about to serve.
  async function start(options?: { isRotated?: boolean; isRetry?: boolean }): Promise<void> {
    isStarting = true;
    await startAnew(options).finally(() => (isStarting = false));
  }
  // Runs within `shifts`. An unfinished installation is refused before `stop`, so it does not cost
  // a running tunnel; the checks after `stop` leave the tunnel stopped when they fail.
  async function startAnew({ isRotated = false, isRetry = false } = {}): Promise<void> {
    const port = service.port();
    if (!port) throw new Error(OFF);
    installation.assertIdle();
    await stop();
    const { config } = ensureMaterial();
    const program = store.installed();
    // Covers a missing installation as well: its version is undefined and equals none, so
    // `program` exists from here on.
    if (program?.version !== config.serverVersion) throw new Error("请安装与 frps 相同的客户端版本");
    if (config.publicMode === "system" && !config.publicUrl) throw new Error("请填写公网 WSS 地址");
    // Who has photographed a code from before cannot come in from outside with it.
    if (!isRetry) service.revokeCode();
    // In system mode the tunnel leads straight to the service, as TLS ends at the server. In
    // pinned mode it leads to an end opened here: with the service on 5000 and that end on 6000,
    // the client gets 6000. The end must be open before the configuration is written, because its
    // port goes into it.
    let localPort = port;
    if (config.publicMode !== "system") {
      const identity = keys.ensure(config.serverAddr, isRotated);
      const opened = await service.openEnd(identity);
      end = { identity, close: opened.close };
      localPort = opened.port;
    }
    // The configuration holds the token, hence mode 600. If writing or starting fails, `stop` also
    // closes the end opened above, and the error still goes to the caller.
    try {
      const path = join(folders.tunnel, "frpc.toml");
      atomicWriteFileSync(path, clientConfig({ ...config, trustedCaFile: control.trustedCaPath() }, localPort), 0o600);
      await client.start(program.binary, ["-c", path]);
      // Only after the start has succeeded, because `publicPlace` gives nothing while the client
      // is not running.
      lastEndpoint = publicPlace()?.endpoint;
    } catch (error) {
      await stop();
      throw error;
    }
  }

  /** Who is to be reached without a hand on the computer is tried for until it works: the network may come late. */
  async function comeBack(isRetry = false): Promise<void> {
    // Also runs every minute beside a healthy tunnel; then the client is busy and only the timer
    // is set again. That is how a tunnel that drops later is noticed.
    try {
      if (!client.isBusy()) await start({ isRetry });
    } catch (error) {
      console.warn("[FRP] 自动连接失败:", (error as Error).message);
      // Set after `start` has ended, since the `stop` within it clears this field.
      failure = `自动连接失败：${(error as Error).message}`;
      ports.changed();
    }
    keepTrying();
  }
  function keepTrying(): void {
    // Clearing first keeps it to one timer, however often this is called. The loop ends by itself
    // when the service is off or the settings no longer ask for a start on launch.
    clearTimeout(retry);
    if (!service.port() || !store.shown()?.settings.startOnLaunch) return;
    // Passing `true` marks a retry, so that a code on the screen is not revoked every minute.
    // `unref` lets the process end while the timer waits.
    retry = setTimeout(() => void shifts.run("", () => comeBack(true)), RETRY_MS).unref();
  }

  // Undefined unless the client is running now. The certificate comes only with pinned mode;
  // `test` hands it to the probe, which without it trusts the system's authorities.
  function publicPlace(): { endpoint: ConnectionEndpoint; cert?: string } | undefined {
    const settings = client.isRunning() ? store.shown()?.settings : undefined;
    if (!settings) return undefined;
    if (settings.publicMode === "system") {
      return { endpoint: { url: settings.publicUrl ?? "", scope: "public", trustMode: "system" } };
    }
    if (!end) return undefined;
    const { pin, cert } = end.identity;
    const url = socketUrl("wss", settings.serverAddr, settings.remotePort);
    const value = { algorithm: "spki-sha256", value: pin } as const;
    return { endpoint: { url, scope: "public", trustMode: "pinned", pin: value }, cert };
  }

  /** A phone at home that hears of it only while the tunnel is there could not connect once it has left. */
  function endpoint(): ConnectionEndpoint | undefined {
    const isThereSoon = isStarting || client.isWanted() || store.shown()?.settings.startOnLaunch;
    return isThereSoon ? lastEndpoint : undefined;
  }

  // The checks go from the service to the settings to the tunnel, so the person hears the first
  // thing that has to be put right.
  async function test(): Promise<string> {
    const token = service.token();
    if (!service.port() || !token) throw new Error(OFF);
    if (!store.shown()) throw new Error("未配置 FRP");
    const place = publicPlace();
    if (!place) throw new Error("桌面 TLS 尚未就绪，请先开始隧道");
    return probe({ url: place.endpoint.url, cert: place.cert }, service.deviceId(), token);
  }

  // Unlike `save`, this passes over input that is not a record: an action without settings works
  // with the stored ones.
  const saveFirst = async (input: unknown) => void (isRecord(input) && (await save(input)));
  type Answering<Answer> = (input: unknown, window: DesktopWindow) => Answer | Promise<Answer>;
  const actions: { readonly [Action in TunnelAction]: Answering<TunnelAnswers[Action]> } = {
    status,
    save: async (input) => (await save(input), status()),
    check: async () => ((available = await releases().versions()), status()),
    async install(version) {
      // Not queued: the installation has its own flag, and `assertIdle` refuses saving, starting
      // and rolling back while it is set.
      await installation.install(version);
      // What has failed before says nothing of another version.
      await client.stop();
      failure = null;
      return status();
    },
    async rollback() {
      await shifts.run("", async () => {
        installation.assertIdle();
        await stop();
        installation.rollBack();
        keepTrying();
      });
      return status();
    },
    async start(input) {
      // Asked before saving, so that a start refused for this reason changes no settings.
      if (!service.port()) throw new Error(OFF);
      await saveFirst(input);
      // `finally` sets the timer after a failed start too, while the failure still reaches the
      // person.
      await shifts.run("", () => start().finally(keepTrying));
      return status();
    },
    "rotate-tls": async () => (await shifts.run("", () => start({ isRotated: true }).finally(keepTrying)), status()),
    async generate(input) {
      await saveFirst(input);
      const { serverAddr, publicMode } = ensureMaterial().config;
      // The certificate for this address may be over by now. Phones still know the key.
      if (publicMode !== "system" && !client.isBusy()) keys.renew(serverAddr);
      return status();
    },
    async regenerate(input) {
      await saveFirst(input);
      // The tunnel stops first, because it works with the token and certificates that are replaced
      // here. The server has the former ones until it is deployed to again.
      await shifts.run("", async () => {
        await stop();
        ensureMaterial({ force: true });
        keepTrying();
      });
      return status();
    },
    async "deployment-instructions"() {
      const text = await instructions();
      await ports.copy(text);
      return `部署指令（含真实 FRP Token、CA 私钥与 server 私钥）已复制到剪贴板：${text.split("\n").length} 行。只粘贴到你自己的 frps 服务器，不要贴进对话或公开渠道。`;
    },
    "deployment-instructions-text": async (input) => (await saveFirst(input), instructions()),
    async stop() {
      await shifts.run("", stop);
      // The person has ended it, so phones are no longer told of the address. No timer is set here
      // either.
      lastEndpoint = undefined;
      return status();
    },
    async export(input, window) {
      await saveFirst(input);
      const { config, material } = ensureMaterial({ isForServer: true });
      // Everything is made before the person is asked for a place, so a missing digest shows
      // before the dialog. Cancelling gives null and writes nothing.
      const files = deploymentFiles(config, material, await serverArchives(config.serverVersion));
      const path = await ports.askWhereToSave(window, "riziro-frps-deployment.zip");
      if (!path) return null;
      const { strToU8, zipSync } = await import("fflate");
      const entries = Object.entries(files).map(([name, text]) => [name, strToU8(text)]);
      await atomicWriteFile(path, zipSync(Object.fromEntries(entries) as Record<string, Uint8Array>), 0o600);
      return path;
    },
    test,
  };

  return {
    // Keeps `lastEndpoint`, unlike the action of the same name, so the address can still be
    // offered if the tunnel starts on launch.
    stop: () => shifts.run("", stop),
    isWanted: client.isWanted,
    /** The service has started. With it comes the tunnel, when it was there before or comes by itself. */
    async follow(wasWanted: boolean): Promise<void> {
      const days = control.serverDaysLeft();
      if (days !== undefined && store.installed()) {
        // A negative count has passed: -1 reads as expired, while 5 reads as five days left.
        const when = days < 0 ? "已经过期" : `${days} 天后过期`;
        ports.tellPerson("手机的连接需要续期", `服务器的证书${when}，请到设置里再复制一次部署指令，在服务器上运行`);
      }
      try {
        if (wasWanted || store.shown()?.settings.startOnLaunch) await shifts.run("", () => comeBack());
      } catch (error) {
        console.error("[FRP] 读取隧道设置失败:", error);
      }
    },
    endpoint,
    async act(action: TunnelAction, input: unknown, window: DesktopWindow): Promise<TunnelAnswers[TunnelAction]> {
      // Without the check for own keys, a name such as "toString" would be found on the object's
      // prototype.
      if (!Object.hasOwn(actions, action)) throw new Error("未知 FRP 操作");
      try {
        // `await` makes `finally` wait for the action to end; without it the change would be
        // announced while the action is still at work.
        return await actions[action](input, window);
      } finally {
        // Those two only ask.
        if (action !== "status" && action !== "test") ports.changed();
      }
    },
  };
}

/**
 * `port` is the local end, `remotePort` the one on the server. `serverName` is the server's
 * address, so the control certificate has to be made out for it. Texts are escaped by `tomlText`:
 * a path `C:\a` is written as `"C:\\a"`.
 */
function clientConfig({ serverAddr, serverPort, remotePort, authToken, trustedCaFile }: TunnelSettings, port: number) {
  return [
    `serverAddr = ${tomlText(serverAddr)}`,
    `serverPort = ${serverPort}`,
    'auth.method = "token"',
    `auth.token = ${tomlText(authToken)}`,
    "transport.tls.enable = true",
    `transport.tls.trustedCaFile = ${tomlText(trustedCaFile)}`,
    `transport.tls.serverName = ${tomlText(serverAddr)}`,
    'log.to = "console"',
    'log.level = "warn"',
    "log.disablePrintColor = true",
    "loginFailExit = true",
    "",
    "[[proxies]]",
    'name = "riziro-remote"',
    'type = "tcp"',
    'localIP = "127.0.0.1"',
    `localPort = ${port}`,
    `remotePort = ${remotePort}`,
    "",
  ].join("\n");
}
