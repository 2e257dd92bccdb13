/**
 * New versions of Riziro: found, fetched, checked by their signature and put beside the running one (`updater.ts`), and
 * started in its place when the person says so. Whoever runs Riziro from its sources hears of them too, and nothing is touched.
 */
import { join } from "node:path";
import type { DesktopRuntime, DesktopWindow, PageRequest } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import {
  isOnTrial,
  proven,
  tellStarter,
  toTry,
  wayBack,
  type Installation,
  type VersionChoice,
} from "@riziro/storage/installation";
import { createSingleFlight } from "@riziro/storage/work";
import type { PublishedRelease, UpdateStatus } from "@riziro/shared/messages";
import { compareVersions, isPrerelease } from "@riziro/shared/releases";
import { readBuiltinChangelog } from "./changelog";
import { formerVersion, startAgain } from "./former-version";
import { readRelease, removeOldVersions } from "./prepare-version";
import {
  createRepositoryReleases,
  listServiceReleases,
  type Repository,
  type RepositoryReleases,
} from "./published-releases";
import { buildUpdateSources, type UpdateFeeds } from "./sources";
import { BETA, createUpdater } from "./updater";

/** For all that ends in order. */
const FORCED_EXIT_MS = 30_000;
/** Riziro stays open for days. */
const CHECK_PERIOD_MS = 6 * 60 * 60_000;

export interface UpdatesPorts {
  version: string;
  builtDirectory: string;
  /** Undefined for a program that runs from its sources. */
  installation: Installation | undefined;
  addresses: {
    edition: "commercial" | "oss";
    updateFeeds: UpdateFeeds;
    repository: Repository;
    releasePage: string;
    releaseService: string;
  };
  http: Pick<HttpClient, "send">;
  messages: DesktopRuntime["messages"];
  environment: NodeJS.ProcessEnv;
  /** Names what would be broken off, and asks the person. */
  mayStopWork(window: DesktopWindow): Promise<boolean>;
  /** Resolves only when a page holds something that it could not save, and the application stays. */
  quit(): Promise<void>;
  /** The pages have agreed to the end. */
  isEnding(): boolean;
  /** A page could not show itself. */
  isPageBroken(): boolean;
  recordEvent(name: string, fields?: Record<string, unknown>): void;
}

interface Restart {
  installed: Installation;
  next: string;
  choose(choice: VersionChoice): VersionChoice;
  window: DesktopWindow;
}

interface Updates {
  registerHandlers(): void;
  /** From now on it looks for new versions by itself. */
  start(): void;
  /** This version has shown its window, so it stays. */
  confirm(): Promise<void>;
  /** The end has begun: who starts Riziro from now on gets the version that the person has chosen. */
  switchOver(): void;
  close(): void;
}

export function createUpdates(ports: UpdatesPorts): Updates {
  const { version, installation, addresses, http, messages, isEnding, recordEvent } = ports;
  const { repository, releasePage } = addresses;
  const releases = repository.api ? createRepositoryReleases(repository, http) : undefined;
  const publicKey = installation && readRelease(installation, version)?.publicKey;
  const sources = buildUpdateSources({
    version,
    edition: addresses.edition,
    feeds: addresses.updateFeeds,
    override: ports.environment.RIZIRO_UPDATE_FEED_URL,
  });

  let tidying = Promise.resolve();
  let hasShownWindow = false;
  /** What the person has restarted for. */
  let choosing: ((choice: VersionChoice) => VersionChoice) | undefined;
  const restarts = createSingleFlight<void>();
  let period: NodeJS.Timeout | undefined;
  let status: UpdateStatus = firstStatus();
  function setStatus(next: UpdateStatus): void {
    status = next;
    messages.sendToAll("updater:status-changed", next);
  }

  const updater =
    installation &&
    publicKey &&
    createUpdater({
      version,
      installation,
      publicKey,
      sources,
      releasePage,
      http,
      setStatus,
      isEnding,
      recordEvent,
      platform: `${process.platform}-${process.arch}`,
      status: () => status,
      isTidy: () => tidying,
    });

  function firstStatus(): UpdateStatus {
    if (installation ? !publicKey : !releases) return { status: "disabled" };
    if (installation && isPrerelease(version)) return BETA;
    const { failed } = installation?.choice() ?? {};
    // While it is on trial itself, nobody knows yet.
    return failed && failed !== version ? { status: "taken-back", version: failed } : { status: "unchecked" };
  }

  let checking: Promise<void> | undefined;
  async function lookIntoRepository(source: RepositoryReleases): Promise<void> {
    console.info("[更新] 开发模式，检查 GitHub 最新 Release");
    setStatus({ status: "checking" });
    const release = await source.latest();
    setStatus(statusOf(release, version, releasePage));
  }

  function check(options?: { isAutomatic?: boolean }): Promise<void> {
    if (isEnding() || status.status === "disabled") return Promise.resolve();
    if (updater) return updater.check(options);
    return (checking ??= lookIntoRepository(releases!).finally(() => (checking = undefined)));
  }

  /** A disk that took nothing is asked again at the end. */
  function prove(): void {
    if (!installation || !hasShownWindow) return;
    const choice = installation.choice();
    if (choice.failed === version || choice.next === version) installation.choose(proven(choice, version));
  }

  async function install({ window }: PageRequest): Promise<void> {
    if (!installation || status.status !== "downloaded") return;
    const { version: next } = status;
    const choose = (choice: VersionChoice) => toTry(choice, next);
    await restarts.run("", () => restart({ installed: installation, next, choose, window }));
  }

  async function goBack({ window }: PageRequest): Promise<void> {
    const next = installation && formerVersion(installation);
    if (!next) throw new Error("没有可以返回的版本。");
    const choose = (choice: VersionChoice) => wayBack(choice) ?? choice;
    await restarts.run("", () => restart({ installed: installation, next, choose, window }));
  }

  async function restart({ installed, next, choose, window }: Restart): Promise<void> {
    if (isEnding() || !(await ports.mayStopWork(window)) || isEnding()) return;
    recordEvent("update.install-start", { version: next });
    choosing = choose;
    const start = () => startAgain(installed);
    process.once("exit", start);
    const patience = setTimeout(() => {
      if (!isEnding()) return;
      console.warn(`[更新] ${FORCED_EXIT_MS} ms 内未退出，强制退出以完成安装`);
      recordEvent("update.install-force-exit", { version: next, timeoutMs: FORCED_EXIT_MS });
      process.exit(0);
    }, FORCED_EXIT_MS).unref();
    await ports.quit();
    clearTimeout(patience);
    process.off("exit", start);
    choosing = undefined;
    throw new Error("有内容还没有保存。保存后再重启；马上再重启一次，会放弃这些修改。");
  }

  const isHosted = addresses.edition === "commercial";
  const serviceReleases = () => listServiceReleases(http, addresses.releaseService);

  return {
    start() {
      // First the person reads that the last one failed.
      const look = () => void (status.status !== "taken-back" && check({ isAutomatic: true }));
      look();
      period = setInterval(look, CHECK_PERIOD_MS).unref();
    },
    registerHandlers() {
      console.info("[更新 IPC] 正在注册更新 IPC 处理器...");
      messages.handle("updater:check", () => check());
      messages.handle("updater:get-status", () => status);
      messages.handle("updater:quit-and-install", install);
      messages.handle("updater:get-former-version", () => (installation && formerVersion(installation)) ?? null);
      messages.handle("updater:go-back", goBack);
      messages.handle("updater:acknowledge", () => {
        if (status.status === "taken-back") setStatus({ status: "unchecked" });
      });
      messages.handle("changelog:get", () => readBuiltinChangelog(join(ports.builtDirectory, "CHANGELOG.json")));
      messages.handle("github-release:get-by-tag", async (_, tag) =>
        isHosted
          ? ((await serviceReleases()).find(({ tag_name }) => tag_name === tag) ?? null)
          : (releases?.byTag(tag) ?? null),
      );
      console.info("[更新 IPC] 更新 IPC 处理器注册完成");
    },
    async confirm() {
      hasShownWindow = true;
      if (!installation) return;
      await tellStarter("window-seen");
      prove();
      const { failed, ...choice } = installation.choice();
      // The person sees it now, and need not hear of it again.
      if (failed) installation.choose({ ...choice, left: failed });
      tidying = removeOldVersions(installation).catch((error: unknown) =>
        console.warn("[更新] 无法清理旧版本:", error),
      );
    },
    switchOver() {
      if (!installation || !choosing) return;
      prove();
      installation.choose(choosing(installation.choice()));
    },
    close() {
      clearInterval(period);
      if (updater) updater.close();
      prove();
      // The starter takes it for what it is, and begins the version before. One that was only closed soon is tried again.
      if (installation && isOnTrial() && ports.isPageBroken()) process.exitCode = 1;
    },
  };
}

function statusOf(release: PublishedRelease | null, version: string, releasePage: string): UpdateStatus {
  if (!release) return { status: "error", error: "无法获取最新版本信息，请检查网络或代理设置" };
  const newest = release.tag_name.replace(/^v/, "");
  if (release.draft || release.prerelease || compareVersions(newest, version) <= 0) return { status: "not-available" };
  return {
    status: "available",
    version: newest,
    ...(release.body && { releaseNotes: release.body }),
    manualUrl: release.html_url || releasePage,
  };
}
