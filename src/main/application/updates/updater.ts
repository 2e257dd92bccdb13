/**
 * Looks for a newer release, fetches it and puts it beside the one that runs. Nothing is installed before the person says
 * so. `status` is all that anybody sees of it.
 */
import { accessSync, constants } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { HttpClient } from "@riziro/desktop/network";
import { diskReason } from "@riziro/storage/files";
import type { Installation } from "@riziro/storage/installation";
import type { UpdateStatus } from "@riziro/shared/messages";
import type { OfferedRelease } from "@riziro/shared/release-feed";
import { compareVersions, DATA_FORMAT, isForEverybody, isInternal, isPrerelease } from "@riziro/shared/releases";
import { DeadlineError, withDeadline } from "./deadline";
import { fetchedBytes, fetchPackage } from "./fetch-package";
import { fetchOffer } from "./offer";
import { assertRoom, isPrepared, missingParts, prepareVersion, readRelease } from "./prepare-version";
import { NO_SOURCE, rankByReachability, trySources, type UpdateSource } from "./sources";

/**
 * Probing and checking have separate limits. The check limit spans the whole search through the
 * ranked sources, the offer limit a single one: three silent sources use it up, as 3 × 15 s are 45
 * s.
 */
const PROBE_MS = 5_000;
const OFFER_MS = 15_000;
const CHECK_MS = 45_000;
const STALL_MS = 60_000;
const PROGRESS_MS = 250;

export const BETA = {
  status: "error",
  error: "当前为 Beta / 预发布版本，仅支持手动安装。自动检查、下载和安装已停用，请使用本批次提供的安装包手动更新。",
} as const;

interface UpdaterPorts {
  version: string;
  platform: string;
  installation: Installation;
  publicKey: string;
  sources: readonly UpdateSource[];
  /** For who may not change the installation. */
  releasePage: string;
  http: Pick<HttpClient, "send">;
  setStatus(status: UpdateStatus): void;
  /**
   * Must give back what setStatus was last told, since check decides by it whether a download is
   * already under way.
   */
  status(): UpdateStatus;
  isEnding(): boolean;
  /** Resolves when old versions have gone: who removes them must not meet a new one half unpacked. */
  isTidy(): Promise<void>;
  recordEvent(name: string, fields?: Record<string, unknown>): void;
  /**
   * How long a download may go without new bytes, not how long it may take.
   */
  stallMs?: number;
}

interface Updater {
  /** Resolves when it is known whether there is a newer one; that is then fetched in the background. */
  check(options?: { isAutomatic?: boolean }): Promise<void>;
  /** Ends what is under way. What was fetched stays for the next time. */
  close(): void;
}

/**
 * The two stay together because the package files are looked up relative to the source that made
 * the offer.
 */
interface Found {
  source: UpdateSource;
  offer: OfferedRelease;
}

/**
 * A check runs through find, which ranks the sources and takes the first suitable offer, and then
 * starts download without waiting for it. That calls takeIn for one source after the other until a
 * version lies ready. Outcomes are passed on through setStatus, so a caller of check learns from
 * its promise just that the search is over.
 */
export function createUpdater(ports: UpdaterPorts): Updater {
  const { version, platform, installation, publicKey, sources, http, setStatus, status, isEnding, recordEvent } = ports;
  const { stallMs = STALL_MS } = ports;
  // One signal for searching, downloading and unpacking. It cannot be taken back, so an updater
  // that was closed stays closed.
  const end = new AbortController();
  // The search under way, which later callers join. It is cleared before the download ends; from
  // then on the status keeps a second one from starting.
  let checking: { isAutomatic: boolean; done: Promise<void> } | undefined;

  const ask = (source: UpdateSource, signal: AbortSignal) => fetchOffer({ http, source, platform, publicKey, signal });

  function isForUs({ release }: OfferedRelease, isAutomatic: boolean): boolean {
    // A beta is installed by hand, and who has one hears of nothing more. Older data formats come from older branches.
    if (!isForEverybody(release.version) || release.dataFormat < DATA_FORMAT) return false;
    const { failed, left } = installation.choice();
    // The person can still ask for it.
    if (isAutomatic && (release.version === failed || release.version === left)) return false;
    const isNewer = compareVersions(release.version, version) > 0;
    if (!isNewer && isInternal(version)) {
      console.info(`[更新] 内测包 ${version} 忽略同/更低正式基线 ${release.version}`);
    }
    return isNewer;
  }

  async function find(isAutomatic: boolean): Promise<{ found: Found | false; ranked: UpdateSource[] }> {
    // The probe fetches a whole offer, so a source that is reachable but cannot deliver one is
    // ranked as silent. The offer itself is thrown away and asked for again below.
    const { ranked, summary } = await rankByReachability(sources, (source) =>
      withDeadline({ label: source.label, ms: PROBE_MS, signal: end.signal }, async (signal) => {
        await ask(source, signal);
        return true;
      }),
    );
    console.info(`[更新] 源可达性探测：${summary}`);
    // Empty when no source answered, because the ranking then keeps them all.
    const dropped = sources.filter((source) => !ranked.includes(source)).map(({ id }) => id);
    recordEvent("update.check-sources", { order: ranked.map(({ id }) => id), dropped });
    const found = await withDeadline({ label: "检查更新", ms: CHECK_MS, signal: end.signal }, (all) =>
      trySources(
        ranked,
        async (source): Promise<Found | false> => {
          console.info(`[更新] 尝试更新源: ${source.label}`);
          const deadline = { label: `检查${source.label}元数据`, ms: OFFER_MS, signal: all };
          const offer = await withDeadline(deadline, (signal) => ask(source, signal));
          // False means that the source answered without news. The search goes on, so a source
          // that lags behind does not hide a release that the next one has.
          return isForUs(offer, isAutomatic) && { source, offer };
        },
        ({ label }, error) => {
          // When the whole check has run out of time or the updater is closing, this throws out of
          // the search. Otherwise the remaining sources would be tried in vain.
          all.throwIfAborted();
          console.warn(`[更新] ${label} 不可用，切换备用源:`, error);
        },
      ),
    );
    return { found, ranked };
  }

  async function runCheck(isAutomatic: boolean): Promise<void> {
    console.info("[更新] 正在检查更新...");
    setStatus({ status: "checking" });
    try {
      const { found, ranked } = await find(isAutomatic);
      if (!found) {
        const { left } = installation.choice();
        // With 1.0.0 running and 1.1.0 left, an automatic check tells that 1.1.0 was passed over.
        // Once something as new as 1.1.0 runs, there is nothing to tell.
        const isPassedOver = isAutomatic && left !== undefined && compareVersions(left, version) > 0;
        console.info(isPassedOver ? `[更新] 已从 ${left} 换回，不再自动安装它` : "[更新] 当前已是最新版本");
        return setStatus({ status: "not-available", ...(isPassedOver && { left }) });
      }
      const { release } = found.offer;
      console.info(`[更新] 发现新版本: ${release.version}`);
      const news = { status: "available", version: release.version, releaseNotes: notesOf(found.offer) } as const;
      // Without the right to write, the release is shown with a link and nothing is fetched. Such
      // a status does not count as fetched in check, so a later check looks again.
      if (!mayWriteIn(installation.folder)) return setStatus({ ...news, manualUrl: ports.releasePage });
      setStatus(news);
      // Not awaited, so that check resolves as soon as the news is known. The status is set
      // before, which turns away checks that come in meanwhile.
      void download(found, ranked);
    } catch (error) {
      if (end.signal.aborted) return;
      const { message } = error as Error;
      const isLate = error instanceof DeadlineError;
      console.error(isLate ? "[更新] 检查更新超时，已停止等待:" : "[更新] 所有更新源均不可用:", error);
      setStatus({ status: "error", error: isLate ? `${message}，请检查网络或代理后重试` : message });
    }
  }

  /** From the source that offered it, and then from the others as long as they have the same version. */
  async function download({ source, offer }: Found, ranked: readonly UpdateSource[]): Promise<void> {
    const failures: string[] = [];
    // The source that made the offer has the first turn, then the others in their ranked order.
    for (const each of [source, ...ranked.filter((other) => other !== source)]) {
      if (isEnding() || end.signal.aborted) return;
      try {
        let offered = offer;
        if (each !== source) {
          recordEvent("update.download-switch-source", { source: each.id, previousFailures: failures });
          const deadline = { label: `检查${each.label}元数据`, ms: OFFER_MS, signal: end.signal };
          offered = await withDeadline(deadline, (signal) => ask(each, signal));
          // The rules for automatic checks are left out here, as the release has already been
          // chosen.
          if (!isForUs(offered, false)) throw new Error("该源没有可用更新");
          const other = offered.release.version;
          // The person was told of one version, so another source may not slip in a different one.
          if (other !== offer.release.version) throw new Error(`版本不一致（${other}）`);
        }
        recordEvent("update.download-start", { source: each.id, version: offered.release.version });
        await takeIn(each, offered);
        console.info(`[更新] 下载完成: ${offered.release.version}`);
        return setStatus({
          status: "downloaded",
          version: offered.release.version,
          releaseNotes: notesOf(offered),
        });
      } catch (error) {
        if (end.signal.aborted) return;
        const reason = diskReason(error);
        failures.push(`${each.label}: ${reason}`);
        console.warn(`[更新] ${each.label} 下载失败，尝试下一个源: ${reason}`);
        recordEvent("update.download-failed", { source: each.id, error: reason });
      }
    }
    const detail = failures.join("；") || NO_SOURCE;
    console.error(`[更新] 所有更新源下载均失败: ${detail}`);
    recordEvent("update.download-exhausted", { detail });
    // An error does not count as fetched, so the next check starts anew and can use the packages
    // that are still there.
    setStatus({ status: "error", error: `下载更新失败：${detail}`, version: offer.release.version });
  }

  async function takeIn(source: UpdateSource, offer: OfferedRelease): Promise<void> {
    const tell = progressOf(offer, setStatus);
    // Shows the download at once, before the wait for old versions to go. A total of 0 gives 0
    // percent.
    tell(0, 0);
    await ports.isTidy();
    // A version that was fetched before and is still whole needs no package.
    if (await isPrepared(installation, offer)) return;
    const downloads = join(installation.folder, "downloads");
    // The name is the checksum of the content, so what an earlier try left is continued only for
    // the very same package.
    const packageOf = (id: string) => join(downloads, `${offer.packages[id]!.sha512}.tar.gz`);
    const wanted = missingParts(readRelease(installation, version), offer);
    const total = wanted.reduce((sum, { bytes }) => sum + bytes, 0);
    const unpacked = wanted.reduce((sum, { unpackedBytes }) => sum + unpackedBytes, 0);
    const earlier = await Promise.all(wanted.map(({ id }) => fetchedBytes(packageOf(id))));
    const fetched = earlier.reduce((sum, bytes) => sum + bytes, 0);
    // Room is needed for what is still to come and for everything unpacked. With packages of 300
    // bytes, 100 of them fetched, and 800 bytes unpacked, that is 300 - 100 + 800 = 1000.
    await assertRoom(installation, total - fetched + unpacked);
    tell(fetched, total);
    let done = 0;
    await withDeadline({ label: "下载停滞", ms: stallMs, signal: end.signal }, async (signal, again) => {
      for (const { id, file, bytes, sha512 } of wanted) {
        // The source address ends with a slash, so a relative file lands below it; without the
        // slash the last piece of the path would be replaced.
        const url = new URL(file, source.url).href;
        await fetchPackage(
          packageOf(id),
          { url, bytes, sha512 },
          {
            http,
            signal,
            onBytes(here) {
              // Sets the limit back with each arrival, so a slow download may take hours as long
              // as it does not fall silent.
              again();
              tell(done + here, total);
            },
          },
        );
        done += bytes;
      }
    });
    // Stands outside the stall limit, because no bytes arrive while the version is put together.
    // Closing the updater still reaches it through the signal.
    await prepareVersion({ installation, running: version, offer, packageOf, signal: end.signal });
    // Comes last, so that a failure before it leaves the packages for the next try.
    await rm(downloads, { recursive: true, force: true });
  }

  return {
    async check({ isAutomatic = false } = {}) {
      if (isEnding()) return;
      // Without sources an automatic check stays silent, while a person who asks gets the error
      // that no source is available.
      if (isPrerelease(version) || (isAutomatic && sources.length === 0)) return;
      const known = status();
      const isFetched = ["available", "downloading", "downloaded"].includes(known.status) && !("manualUrl" in known);
      if (isFetched) {
        console.info("[更新] 跳过检查：已在下载中或已下载完成");
        return;
      }
      if (checking && !isAutomatic && checking.isAutomatic) {
        // The automatic check leaves out what the person has gone back from, and now they ask for it.
        await checking.done;
        // Begins from the top, because the status may have changed: if the automatic check found
        // something, this returns at once. It needs this, so check has to be called on the
        // updater.
        return this.check();
      }
      if (checking) console.info("[更新] 合并重复检查请求");
      // The search runs up to its first wait before the assignment, but the clearing comes later,
      // so it cannot be overwritten by it.
      checking ??= { isAutomatic, done: runCheck(isAutomatic).finally(() => (checking = undefined)) };
      return checking.done;
    },
    close: () => end.abort(new Error("Riziro 正在退出")),
  };
}

/** With a word on what cannot be undone. */
function notesOf({ release }: OfferedRelease): string {
  // Older formats were turned down in isForUs, so what gets past this line has a newer one.
  if (release.dataFormat <= DATA_FORMAT) return release.notes;
  return `**安装并使用后不能返回当前版本：这个版本改变了数据的保存方式。**\n\n${release.notes}`;
}

function mayWriteIn(folder: string): boolean {
  try {
    // Gives nothing back and throws when access is denied, and also when the folder does not
    // exist.
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** Tells now and then, so that the windows are not flooded. */
function progressOf({ release }: OfferedRelease, setStatus: (status: UpdateStatus) => void) {
  let told = { at: 0, transferred: 0 };
  return (bytes: number, total: number) => {
    const now = performance.now();
    // What an earlier try has fetched is counted at once, and looked at again on the way.
    const transferred = Math.max(bytes, told.transferred);
    // Holds until some bytes have been told. What an earlier try fetched is therefore told with a
    // speed of 0 and not as a sudden rush.
    const isFirst = told.transferred === 0;
    // The last report passes even if it comes too soon, so that the display reaches the total.
    if (!isFirst && now - told.at < PROGRESS_MS && transferred < total) return;
    const percent = total > 0 ? (transferred / total) * 100 : 0;
    const seconds = (now - told.at) / 1000;
    // From 100,000 bytes to 150,000 in half a second gives 100,000 bytes a second.
    const bytesPerSecond = isFirst ? 0 : Math.round((transferred - told.transferred) / seconds);
    setStatus({
      status: "downloading",
      version: release.version,
      progress: { percent, transferred, total, bytesPerSecond },
    });
    told = { at: now, transferred };
  };
}
