/*
 * Renders the backup settings: a personal backup or a share package of selected parts, plus the
 * button that opens the import. The choices live in local state, while the running export and its
 * outcome live in shared atoms that `ExportProgress` reads too. A click on export goes to
 * `exportNow`, which checks the input and then starts a share export, asks for consent to an
 * unencrypted file, or passes on to `exportPersonal`. While a fault is set, the progress area is
 * hidden.
 */
import type { BackupMode } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { Download, Upload } from "lucide-react";
import { useState } from "react";
import { agentWorkspacesAtom } from "../../../state/agents/workspaces";
import { migrationImportOpenAtom } from "../../../state/backup/import";
import { exportOutcomeAtom, runningExportAtom, startExportAtom } from "../../../state/backup/export";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { OptionCard } from "../../../ui/option-card";
import { SecretInput } from "../../../ui/secret-input";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { Switch } from "../../../ui/switch";
import { ExportProgress } from "./export-progress";
import { allComponents, selectionsOf, ShareOptions, shareComponents, type ShareChoice } from "./share-options";

const SHORTEST_PASSPHRASE = 8;

/**
 * `as const` keeps each `value` a literal, so that `setMode` accepts it, and `satisfies` still
 * checks the entries against `BackupMode`.
 */
const modes = [
  {
    value: "personal",
    title: "个人备份",
    subtitle: ".riziro-backup",
    description: "换电脑或留底：全部会话、文件、日程、预设、记忆和设置。",
  },
  {
    value: "share",
    title: "分享包",
    subtitle: ".riziro-share",
    description: "交给同事：所选工作区的 Skills、工具和对话，不含任何密钥。拿到文件的人都能打开。",
  },
] as const satisfies readonly { value: BackupMode; title: string; subtitle: string; description: string }[];

/** Taking one's work along, or handing a part of it on. */
export function BackupSection() {
  const [mode, setMode] = useState<BackupMode>("personal");
  const [isEncrypted, setIsEncrypted] = useState(true);
  const [passphrase, setPassphrase] = useState("");
  const [repeated, setRepeated] = useState("");
  // Starts true, and only a false value adds a flag to the request, so the default is a backup
  // with project files.
  const [hasProjectFiles, setHasProjectFiles] = useState(true);
  // Projects are the workspaces with a root path. Without at least one of them the switch for
  // project files does not appear.
  const hasProjects = useAtomValue(agentWorkspacesAtom).some(({ rootPath }) => rootPath);
  // Kept here and not in `ShareOptions`, so a switch to the personal mode and back does not lose
  // what was selected.
  const [share, setShare] = useState<ShareChoice>({ components: shareComponents, selection: null });
  const [fault, setFault] = useState<string>();
  const [asksOpenly, setAsksOpenly] = useState(false);
  const isRunning = useAtomValue(runningExportAtom) !== null;
  const start = useSetAtom(startExportAtom);
  const setOutcome = useSetAtom(exportOutcomeAtom);
  const openImport = useSetAtom(migrationImportOpenAtom);
  const isPersonal = mode === "personal";

  async function exportPersonal() {
    setAsksOpenly(false);
    // Spreading `false` adds no key. Without encryption the request therefore has no `passphrase`
    // at all, even if one was typed before the switch was turned off.
    const isDone = await start({
      mode,
      components: allComponents,
      ...(isEncrypted && { passphrase }),
      ...(!hasProjectFiles && { leavesOutProjectFiles: true }),
    });
    // When `start` does not report success, the typed passphrase stays for another try.
    if (!isDone || !isEncrypted) return;
    setPassphrase("");
    setRepeated("");
  }

  function exportNow() {
    setFault(undefined);
    if (!isPersonal) {
      const workspaceSelections = selectionsOf(share);
      // An empty list means that the selection holds nothing to export, while undefined stands for
      // all workspaces and has to pass. Through the optional chaining it does, as undefined is not
      // equal to 0.
      if (workspaceSelections?.length === 0) {
        return setFault("请至少选择一个工作区项目；空选择不会导出全部工作区");
      }
      return void start({ mode, components: share.components, ...(workspaceSelections && { workspaceSelections }) });
    }
    // The passphrase is not checked on this path: confirming the dialog calls `exportPersonal`
    // directly, and cancelling starts nothing.
    if (!isEncrypted) return setAsksOpenly(true);
    // Spreading counts code points and not UTF-16 units: four emoji of two units each have a
    // `length` of 8 but count as 4 and are refused.
    if ([...passphrase].length < SHORTEST_PASSPHRASE) return setFault(`加密口令至少需要 ${SHORTEST_PASSPHRASE} 位`);
    // Nobody sees what they type, and with a slip in it the backup could never be opened.
    if (passphrase !== repeated) return setFault(repeated ? "两次输入的口令不一样" : "请再输入一次口令");
    void exportPersonal();
  }

  return (
    <SettingGroup title="备份与迁移" description="把这台电脑上的工作带走，或从另一台电脑接着做。">
      <div className="flex flex-wrap gap-2 p-4">
        {modes.map(({ value, ...card }) => (
          <OptionCard
            key={value}
            {...card}
            isSelected={mode === value}
            disabled={isRunning}
            onSelect={() => {
              setMode(value);
              setFault(undefined);
              // Takes the result of the last export off the page, as it may have been of the other
              // kind.
              setOutcome(null);
            }}
          />
        ))}
      </div>
      {isPersonal ? (
        <>
          <SettingRow label="用口令加密" description="加密后才会包含模型渠道等处的密钥。忘记口令就无法恢复。">
            <Switch checked={isEncrypted} disabled={isRunning} onChange={setIsEncrypted} />
          </SettingRow>
          {isEncrypted && (
            <div className="flex flex-col gap-3 px-4 py-3">
              <SecretInput
                label="备份口令"
                value={passphrase}
                error={fault}
                placeholder={`至少 ${SHORTEST_PASSPHRASE} 位`}
                disabled={isRunning}
                onChange={(value) => {
                  setPassphrase(value);
                  setFault(undefined);
                }}
              />
              <SecretInput
                label="再输入一次"
                value={repeated}
                disabled={isRunning}
                onChange={(value) => {
                  setRepeated(value);
                  setFault(undefined);
                }}
              />
            </div>
          )}
          {hasProjects && (
            <SettingRow
              label="包含项目文件夹里的文件"
              description="项目的会话总会备份。不带文件时，另一台电脑上会先建一个空的项目文件夹，取回文件后选择“重新定位”。"
            >
              <Switch checked={hasProjectFiles} disabled={isRunning} onChange={setHasProjectFiles} />
            </SettingRow>
          )}
        </>
      ) : (
        <ShareOptions choice={share} onChange={setShare} fault={fault} disabled={isRunning} />
      )}
      {!fault && <ExportProgress />}
      <div className="flex flex-wrap items-center justify-end gap-2 px-4 py-3">
        <span className="min-w-0 flex-1 basis-60 text-caption text-muted-foreground">
          {isPersonal &&
            "不包含：草稿里的附件、排队中的消息、对话所选的提示词、预览里未保存的修改、网络代理、项目中 Git 忽略的文件夹、账号和内置浏览器的登录状态、已配对的手机、可以提交任务的程序和文件回退记录。"}
        </span>
        <Button icon={<Download />} disabled={isRunning} onClick={() => openImport(true)}>
          导入…
        </Button>
        <Button
          kind="primary"
          icon={<Upload />}
          isBusy={isRunning}
          disabled={!isPersonal && share.components.length === 0}
          onClick={exportNow}
        >
          导出…
        </Button>
      </div>
      <Confirmation
        isOpen={asksOpenly}
        title="不加密就导出吗？"
        description="任何拿到这个文件的人都能读到你的全部对话和文件。模型渠道、MCP 服务器等处的密钥不会放进去，恢复后需要重新填写。"
        confirmLabel="不加密导出"
        startsAtCancel
        onCancel={() => setAsksOpenly(false)}
        onConfirm={() => void exportPersonal()}
      />
    </SettingGroup>
  );
}
