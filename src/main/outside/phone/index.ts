/**
 * The person's phone follows and drives the agents of this desktop. Nothing listens until the person has turned it on.
 * A phone scans a code that counts once (`access`), keeps a credential of its own, and proves itself with it on every line
 * (`service/visit.ts`). Then it hears what agents tell (`events`) and sends commands (`commands/table.ts`).
 */
import type { PageMessages } from "@riziro/desktop";
import { isSameSecret } from "@riziro/desktop/network";
import { diskReason } from "@riziro/storage/files";
import { KeychainWaiting } from "@riziro/storage/secrets";
import { createKeyedQueue } from "@riziro/storage/work";
import type { ManualAddress, RemoteServiceStatus } from "@riziro/shared/messages";
import {
  buildPairingPayloadV2,
  buildPairingPayloadV3,
  CONNECTED_BY_HAND,
  type ConnectionEndpoint,
  isOpenPort,
  PORT_RULE,
} from "@riziro/shared/phone";
import { openIdentity } from "./access/identity";
import { createPairingCodes } from "./access/pairing-codes";
import { createTokenFile } from "./access/token";
import { createTlsIdentityStore } from "./certificates/tls-identity";
import { createCommands } from "./commands";
import { createEventFeed } from "./events";
import { drawCode, drawPackageCode } from "./draw-code";
import type { PhonePorts } from "./ports";
import { addressesOf, createProfiles, socketUrl } from "./profile";
import { createPublicAddress } from "./public-address";
import { createTunnel } from "./tunnel";
import tunnelGuide from "./tunnel/guide.md?raw";
import { createStartedWork } from "./started-work";
import { createRelay } from "./relay";
import { DEFAULT_PORT, startService, type Service } from "./service";
import type { Visits } from "./service/visit";

export type { PhonePorts } from "./ports";

const OFF = "请先开启移动模式";
const KEYCHAIN_MS = 5000;

export function createPhone(ports: PhonePorts) {
  const { layout, secrets, settings, sessions, runs, environment } = ports;
  const identity = openIdentity(layout.remoteIdentityPath);
  const codes = createPairingCodes();
  const publicAddress = createPublicAddress({
    identity,
    keys: createTlsIdentityStore(layout.remotePublicTlsDir, secrets),
    service: () => service,
  });
  const tokenFile = createTokenFile(layout.remoteTokenPath, secrets);
  const events = createEventFeed();
  /** A start and a stop must not meet. */
  const shifts = createKeyedQueue();
  let service: Service | undefined;
  let token: string | undefined;
  let error: string | undefined;
  let warning: string | undefined;
  let unfollow: (() => void)[] = [];
  const sentAway = new Set<string>();
  let unsealing: NodeJS.Timeout | undefined;
  const deviceId = () => identity.device().deviceId;

  const profile = createProfiles({
    device: identity.device,
    listening: () => service ?? { host: "127.0.0.1", port: preferredPort() },
    // The code has room for one, and the tunnel runs because the person wants to use it.
    publicEndpoints: () => [tunnel.endpoint(), publicAddress.endpoint()].filter((one) => one !== undefined),
  });
  const tunnel = createTunnel({
    ...ports.tunnel,
    tellPerson: ports.tellPerson,
    folders: { tunnel: layout.remoteTunnelDir, tls: layout.remoteTunnelTlsDir },
    secrets,
    service: {
      port: () => service?.port,
      token: () => token,
      deviceId,
      revokeCode: codes.revoke,
      openEnd(key) {
        if (!service) throw new Error(OFF);
        return service.openEnd(key);
      },
    },
  });
  const startedWork = createStartedWork(ports);
  const commands = createCommands(ports, startedWork.note);
  const relay = environment.RIZIRO_REMOTE_RELAY === "1" ? openRelay() : undefined;
  const visits: Visits = {
    deviceId,
    profile,
    events,
    record: codes.record,
    commands,
    pair: (code, name, peer, isSharedAddress) =>
      codes.consume(code, peer, isSharedAddress, () => {
        try {
          return identity.addPhone(name);
        } catch (cause) {
          // The phone only hears that it was not let in.
          ports.tellPerson("手机没能配对", diskReason(cause));
          throw cause;
        }
      }),
    identify(credential) {
      const found = token && isSameSecret(credential, token) ? CONNECTED_BY_HAND : identity.phoneWith(credential);
      return found && sentAway.has(found) ? undefined : found;
    },
  };

  function openRelay() {
    const { address, origin, openSocket, ticket } = ports.relay;
    const url = environment.RIZIRO_REMOTE_RELAY_URL || address;
    if (!url) return undefined;
    return createRelay({
      url,
      openSocket,
      ticket,
      events,
      commands,
      headers: origin ? { origin } : {},
      running: () => sessions.listSessions(true).flatMap(({ id }) => (runs.isRunning(id) ? [id] : [])),
    });
  }

  const preferredPort = () => Number(environment.RIZIRO_REMOTE_PORT) || settings.get().kelvoModePort || DEFAULT_PORT;

  /** Phones that are known come in without any of this, so nobody waits for a keychain that has not been unlocked yet. */
  function unseal(): void {
    clearTimeout(unsealing);
    try {
      publicAddress.showKey();
      token ??= tokenFile.load();
    } catch (cause) {
      if (!(cause instanceof KeychainWaiting)) throw cause;
      unsealing = setTimeout(tryToUnseal, KEYCHAIN_MS).unref();
    }
  }
  function tryToUnseal(): void {
    try {
      unseal();
    } catch (cause) {
      console.error("[Remote] 读取凭据失败:", cause);
    }
  }

  async function start(): Promise<void> {
    if (!service) await restart();
  }
  /** The tunnel leads to the port, so it goes and comes with it. */
  async function restart(): Promise<void> {
    const hadTunnel = tunnel.isWanted();
    if (service) await stop();
    await open();
    if (service) await tunnel.follow(hadTunnel);
  }

  async function open(): Promise<void> {
    const host = environment.RIZIRO_REMOTE_HOST || "0.0.0.0";
    error = warning = undefined;
    const preferred = preferredPort();
    try {
      unseal();
      identity.device();
      service = await startService(host, preferred, visits);
    } catch (cause) {
      error = (cause as Error).message || "安全存储失败";
      console.error("[Remote]", cause);
      return;
    }
    const { port } = service;
    if (port !== preferred) {
      warning = `端口 ${preferred} 已被占用，已自动改用 ${port}。请在手机上重新扫码配对。`;
      console.warn(`[Remote] ${warning}`);
      if (!environment.RIZIRO_REMOTE_PORT) savePort(port);
    }
    unfollow = [
      runs.follow(events.take),
      sessions.followNews(events.take),
      ports.chat.followReplies((conversationId, channel, payload) => {
        const frame = { kind: "chat_event", conversationId, channel, payload } as const;
        service?.tellAll(frame);
        relay?.tell(frame);
      }),
    ];
    if (relay) {
      relay.start();
      // The line belongs to whoever was signed in.
      unfollow.push(
        relay.stop,
        ports.relay.followAccount(() => {
          relay.stop();
          relay.start();
        }),
      );
    }
    unseal();
    await publicAddress.openDoor();
    tellReady(host, port);
  }
  function savePort(kelvoModePort: number): void {
    try {
      settings.update({ kelvoModePort });
    } catch (cause) {
      console.error("[Remote] 保存端口失败:", cause);
    }
  }

  async function stop(): Promise<void> {
    codes.revoke();
    clearTimeout(unsealing);
    const stopped = service;
    service = undefined;
    token = undefined;
    for (const end of unfollow.splice(0)) end();
    // Phones are gone at once, however long the tunnel program takes.
    const [, ended] = await Promise.allSettled([stopped?.stop(), tunnel.stop()]);
    if (ended.status === "rejected") console.error("[Remote] 隧道没能停止:", ended.reason);
    events.clear();
    error = warning = undefined;
    if (stopped) console.info("[Remote] 移动版服务已停止");
  }

  function status(): RemoteServiceStatus {
    const outside = tunnel.endpoint() ?? publicAddress.endpoint();
    const publicEndpoint = identity.publicEndpoint() ?? null;
    const addresses = service ? addressesOf(service.host) : [];
    const publicProblem = publicAddress.problem();
    return {
      enabled: settings.get().kelvoModeEnabled === true,
      running: service !== undefined,
      port: service?.port ?? preferredPort(),
      error: error ?? null,
      warning: warning ?? null,
      publicEndpoint,
      addresses,
      isManualOnline: service?.has(CONNECTED_BY_HAND) ?? false,
      codeKey: service ? `${profile().updatedAt} ${codes.revoked()}` : "",
      ...(publicProblem && { publicProblem }),
      ...(service && {
        manual: { host: addresses[0] ?? "127.0.0.1", port: service.port },
        ...(outside && { manualOutside: manualAddress(outside) }),
        ...(token && { token }),
      }),
    };
  }

  async function setEnabled(isOn: unknown): Promise<void> {
    if (typeof isOn !== "boolean") throw new Error("移动模式开关参数无效");
    if (isOn) {
      await start();
      // The switch stays where it was, so that nobody waits for a phone that cannot come.
      if (!service) throw new Error(error);
    } else await stop();
    try {
      settings.update({ kelvoModeEnabled: isOn });
    } catch (cause) {
      await (isOn ? stop() : start());
      throw cause;
    }
  }

  async function setPort(given: unknown): Promise<void> {
    const port = typeof given === "string" && given.trim() ? Number(given) : given;
    if (port !== 0 && !isOpenPort(port)) throw new Error(PORT_RULE);
    settings.update({ kelvoModePort: port });
    const isWanted = settings.get().kelvoModeEnabled === true;
    // A service that could not start may be able to now.
    if (service ? service.port !== preferredPort() : isWanted) await restart();
  }

  /** The phone stays out also when the disk does not take it now. Then the person hears that, and can try again. */
  function sendAway(id: string): void {
    sentAway.add(id);
    service?.dismiss(id);
    if (id !== CONNECTED_BY_HAND) return identity.removePhone(id);
    // Phones that were connected by hand share the token, and have to be told the new one.
    token = tokenFile.replace();
    sentAway.delete(id);
  }

  async function drawPairingCode(): Promise<{ dataUrl: string; expiresAt: number }> {
    if (!service) throw new Error(OFF);
    unseal();
    const { deviceId, endpoints } = profile();
    const { code, expiresAt } = codes.refresh();
    const has = (scope: string) => endpoints.some((endpoint) => endpoint.scope === scope);
    const isPublic = has("public");
    // The code has a place for an address at home, also where there is none.
    const nowhere = { url: socketUrl("ws", "127.0.0.1", service.port), scope: "lan" } as const;
    const current = { deviceId, endpoints: has("lan") ? endpoints : [nowhere, ...endpoints] };
    const payload = (isPublic ? buildPairingPayloadV3 : buildPairingPayloadV2)(current, code, expiresAt);
    console.info(`[Remote] 配对二维码 v${payload.v} ${payload.h} ${"p" in payload ? payload.p : "(无)"}`);
    return { dataUrl: await drawCode(JSON.stringify(payload), isPublic ? 480 : 320), expiresAt };
  }

  const inTurn = async (work: () => unknown): Promise<RemoteServiceStatus> => {
    await shifts.run("", async () => void (await work()));
    return status();
  };

  return {
    async start(): Promise<void> {
      if (settings.get().kelvoModeEnabled || environment.RIZIRO_REMOTE) {
        await inTurn(start);
        if (error) ports.tellPerson("手机现在连不上这台电脑", error);
      } else console.info("[Remote] 未启用（设置页未开启移动模式，且 RIZIRO_REMOTE 未设置）");
    },
    stop: () => inTurn(stop),
    isServing: () => service !== undefined,
    registerHandlers(messages: PageMessages): void {
      messages.handle("settings:get-kelvo-mode-status", status);
      messages.handle("settings:set-kelvo-mode-enabled", (_, isOn) => inTurn(() => setEnabled(isOn)));
      messages.handle("settings:set-kelvo-mode-port", (_, port) => inTurn(() => setPort(port)));
      messages.handle("settings:set-kelvo-public-endpoint", (_, endpoint) =>
        inTurn(async () => {
          publicAddress.set(endpoint);
          unseal();
          await publicAddress.openDoor();
        }),
      );
      messages.handle("remote:pairing-qr", drawPairingCode);
      messages.handle("settings:get-apk-qr", () => drawPackageCode(ports.packageAddress));
      messages.handle("chat:get-frp-guide-content", () => tunnelGuide);
      messages.handle("remote:pairing-audit", codes.audit);
      messages.handle("remote:bindings", identity.phones);
      messages.handle("remote:frp", ({ window }, action, input) => tunnel.act(action, input, window));
      messages.handle("remote:started-work", (_, id) => startedWork.list(id));
      messages.handle("remote:revoke", async (_, id, stopsWork) => {
        sendAway(id);
        if (stopsWork) await startedWork.stop(id);
      });
    },
  };
}

function manualAddress(endpoint: ConnectionEndpoint): ManualAddress {
  const { hostname, port } = new URL(endpoint.url);
  const pin = "pin" in endpoint ? endpoint.pin.value : undefined;
  return { host: hostname.replace(/^\[|\]$/g, ""), port: Number(port || 443), ...(pin && { pin }) };
}

function tellReady(host: string, port: number): void {
  const line = "═".repeat(52);
  const lines = [
    line,
    "[Remote] Riziro 移动版已启动",
    `[Remote] 本机访问:  http://127.0.0.1:${port}`,
    `[Remote] 移动端访问:  http://${addressesOf(host)[0] ?? "局域网IP"}:${port}`,
    "[Remote] 连接凭据已保护，请从设置页配对",
    line,
    `[Remote] 服务已在 ${host}:${port} 就绪`,
  ];
  for (const one of lines) console.info(one);
}
