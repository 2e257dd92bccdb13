/*
 * Offers updates inside the app where the build supports them, and otherwise a link to the release
 * page. Updates draws the shared update status and picks one main action from it: open a download
 * page, restart, or check. useCheck runs a check by hand and useNotes finds the release notes,
 * while both ways of restarting go through RestartDialog. The outcome of a check arrives through
 * the status atom; the call itself is used only for its end and its failure.
 */
import type { UpdateStatus } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { ExternalLink, RefreshCw } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import { useHostData } from "../../../lib/use-host-data";
import { whenWaited } from "../../../lib/when-waited";
import { builtinNotesOf, updateStatusAtom, updateSupportedAtom } from "../../../state/updates";
import { Markdown } from "../../../timeline/markdown/lazy-markdown";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { Disclosure } from "../../../ui/disclosure";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";
import { UpdateStatusLabel } from "./update-status-label";

const CHECK_MS = 90_000;
const LABEL = "软件更新";

/**
 * Returns at once and reports a rejection as a toast, so callers have nothing to await or catch.
 */
function openPage(address: string, failure: string) {
  desktopAPI.openExternal(address).catch((error: unknown) => {
    toast.error(failure, { description: failureText(error) });
  });
}

/**
 * The choice is made between two components so that the hooks of Updates, with their requests to
 * the host, run only in a build that supports updates.
 */
export function SoftwareUpdateCard() {
  const isSupported = useAtomValue(updateSupportedAtom);
  return (
    <SettingGroup title={LABEL} description="根据当前构建显示应用内更新或官方发布页；检查不会修改安装版本。">
      {isSupported ? <Updates /> : <ReleasePage />}
    </SettingGroup>
  );
}

function ReleasePage() {
  // Until an address is there, the row says that there are no updates in the app but offers no
  // button.
  const releasePage = useHostData("发布页", desktopAPI.getMakersPages).value?.releasePage;
  if (!releasePage) return <SettingRow label={LABEL} description="当前构建未提供应用内更新。" />;
  return (
    <SettingRow label={LABEL} description="当前构建未提供应用内更新，可打开官方发布页查看安装包。">
      <Button icon={<ExternalLink />} onClick={() => openPage(releasePage, "无法打开发布页")}>
        官方发布页
      </Button>
    </SettingRow>
  );
}

function Updates() {
  const status = useAtomValue(updateStatusAtom);
  const { isChecking, failure, check } = useCheck();
  const former = useHostData("上一个版本", desktopAPI.updater.getFormerVersion).value;
  // One value for both questions, so the two dialogs can never be open together.
  const [asked, setAsked] = useState<"install" | "go-back">();
  // Kept here and not in the dialog, so the message still stands on the card after the dialog is
  // closed. The next attempt of either kind clears it.
  const [installFailure, setInstallFailure] = useState<string>();
  const notes = useNotes(status);
  // A manual address comes first: such a version is fetched from its page, and the card then shows
  // no button for checking.
  const manualUrl = status.status === "available" ? status.manualUrl : undefined;
  // The status can also say that a check is running which was not started by this button.
  const isLooking = isChecking || status.status === "checking";
  // The notes are keyed by their text, so new notes mount a new Disclosure and isOpenAtFirst
  // applies again: fetched notes start open, those from the status closed.
  return (
    <>
      <SettingRow label={LABEL}>
        <UpdateStatusLabel status={status} />
        {manualUrl ? (
          <Button kind="primary" onClick={() => openPage(manualUrl, "无法打开下载页")}>
            打开下载页
          </Button>
        ) : status.status === "downloaded" ? (
          <Button kind="primary" onClick={() => setAsked("install")}>
            立即重启
          </Button>
        ) : (
          <Button
            icon={<RefreshCw />}
            isBusy={isLooking}
            disabled={status.status === "downloading"}
            onClick={() => void check()}
          >
            检查更新
          </Button>
        )}
      </SettingRow>
      {failure && <StatusNotice message={`检查更新失败：${failure}`} onRetry={() => void check()} />}
      {installFailure && <StatusNotice message={installFailure} />}
      {notes && (
        <div className="px-4 py-2.5">
          <Disclosure key={notes.text} title="更新日志" isOpenAtFirst={notes.wasFetched}>
            <Markdown>{notes.text}</Markdown>
          </Disclosure>
        </div>
      )}
      {former && (
        <SettingRow label="换回其他版本" description={`v${former} 还在这台电脑上。`}>
          <Button onClick={() => setAsked("go-back")}>{`换回 v${former}`}</Button>
        </SettingRow>
      )}
      <RestartDialog
        isOpen={asked === "install"}
        title="重启并安装更新？"
        description="应用将关闭并安装已下载的版本。请先完成或保存正在进行的工作。"
        confirmLabel="重启并安装"
        restart={desktopAPI.updater.quitAndInstall}
        failure={installFailure}
        onFailure={setInstallFailure}
        onClose={() => setAsked(undefined)}
      />
      <RestartDialog
        isOpen={asked === "go-back"}
        title={`换回 v${former}？`}
        description="应用将关闭并启动这个版本，数据保持不变。请先完成或保存正在进行的工作。"
        confirmLabel="重启并换回"
        restart={desktopAPI.updater.goBack}
        failure={installFailure}
        onFailure={setInstallFailure}
        onClose={() => setAsked(undefined)}
      />
    </>
  );
}

/**
 * Only one check runs at a time as far as the button is concerned. A click during a run is
 * ignored, and each new run clears the failure of the last.
 */
function useCheck() {
  const [isChecking, setIsChecking] = useState(false);
  const [failure, setFailure] = useState<string>();
  const isRunning = useRef(false);
  async function check() {
    if (isRunning.current) return;
    const end = () => {
      isRunning.current = false;
      setIsChecking(false);
    };
    isRunning.current = true;
    setIsChecking(true);
    setFailure(undefined);
    // Running out of time does not abort the request. It frees the button and shows the message,
    // so a retry can begin while the host still has not answered.
    const endWait = whenWaited(CHECK_MS, () => {
      end();
      setFailure("检查更新超时，请检查网络或代理后重试");
    });
    try {
      await desktopAPI.updater.checkForUpdates();
    } catch (error) {
      setFailure(failureText(error));
    } finally {
      endWait();
      end();
    }
  }
  return { isChecking, failure, check };
}

/** What came with the status, or else what can be found about the version. */
function useNotes(status: UpdateStatus): { text: string; wasFetched: boolean } | undefined {
  // Set only for an available version, so nothing is looked up for a downloaded one; that shows
  // notes only if the status brings them.
  const version = status.status === "available" ? status.version : undefined;
  const given = status.status === "available" || status.status === "downloaded" ? status.releaseNotes : undefined;
  const [fetched, setFetched] = useState<{ version: string; text: string }>();
  useEffect(() => {
    if (!version || given) return;
    // The cleanup turns this off when the version changes or the card goes away, so a late answer
    // for an earlier version is dropped.
    let isCurrent = true;
    void findNotes(version).then((text) => {
      if (isCurrent && text) setFetched({ version, text });
    });
    return () => void (isCurrent = false);
  }, [version, given]);
  if (given) return { text: given, wasFetched: false };
  // The text is stored with its version and compared here: notes fetched for 1.2.0 disappear as
  // soon as the status names 1.3.0, even before the new ones arrive.
  return version && fetched?.version === version ? { text: fetched.text, wasFetched: true } : undefined;
}

/**
 * Tries the built-in notes first, then the release whose tag is the version with a v, so 1.2.0
 * asks for v1.2.0. A rejection of either lookup counts as nothing found, which is why the caller
 * needs no catch.
 */
async function findNotes(version: string): Promise<string | undefined> {
  const builtin = await builtinNotesOf(version).catch(() => undefined);
  if (builtin) return builtin;
  const release = await desktopAPI.getReleaseByTag(`v${version}`).catch(() => null);
  return release?.body;
}

interface RestartDialogProps {
  isOpen: boolean;
  title: string;
  description: string;
  confirmLabel: string;
  /**
   * Has to reject when the restart fails; resolving closes the dialog.
   */
  restart(): Promise<void>;
  failure: string | undefined;
  onFailure(failure: string | undefined): void;
  onClose(): void;
}

/**
 * The words hold isOpen and the texts and pass through unchanged, except for confirmLabel, which
 * is replaced after the spread while a restart is under way.
 */
function RestartDialog({ restart, failure, onFailure, onClose, ...words }: RestartDialogProps) {
  const [isRestarting, setIsRestarting] = useState(false);
  async function run() {
    setIsRestarting(true);
    onFailure(undefined);
    try {
      await restart();
      // Reached only on success. After a failure the dialog stays open with the message, and
      // confirming again makes a new attempt.
      onClose();
    } catch (error) {
      onFailure(failureText(error));
    } finally {
      setIsRestarting(false);
    }
  }
  return (
    <Confirmation
      {...words}
      failure={failure}
      confirmLabel={isRestarting ? "正在重启…" : words.confirmLabel}
      isBusy={isRestarting}
      onConfirm={() => void run()}
      onCancel={onClose}
    />
  );
}
