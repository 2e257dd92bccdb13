/*
 * Shows one dialog that takes a package from choosing a file, through an optional passphrase and a
 * preview, to the result. Apart from the open flag, which sits in a shared atom, its state comes
 * from useMigrationImport, and the branches below read those fields to pick the buttons and the
 * body. A file arrives either by the button or by the host's open event, and both ways end in
 * inspect. Closing resets the wizard, which also frees the dialog to take the next waiting file.
 */
import { useAtom } from "jotai";
import { CircleCheck, FileArchive, FolderInput } from "lucide-react";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { migrationImportOpenAtom } from "../../state/backup/import";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { SecretInput } from "../../ui/secret-input";
import { StatusNotice } from "../../ui/status-notice";
import { PackagePreview } from "./package-preview";
import { useMigrationImport, type ImportOutcome } from "./use-migration-import";

/** Takes in a package of another computer. It lies over the welcome too. */
export function MigrationImportDialog() {
  const [isOpen, setIsOpen] = useAtom(migrationImportOpenAtom);
  const wizard = useMigrationImport();
  const { preview, outcome, isReading, isImporting, lockedPath, inspect } = wizard;
  // A success clears the preview, so this flag is what selects the result view. A failed outcome
  // leaves it false, and the preview can still be on screen beside the error.
  const isDone = outcome?.success === true;
  /** The host keeps what is opened meanwhile until the person has seen what came of this one. */
  const isOccupied = isImporting || isDone;

  // When the occupied state ends, this effect runs again, so a file opened during an import is
  // asked for once the person closes the result. inspect keeps its identity between renders, so in
  // practice isOccupied is what causes the reruns.
  useEffect(() => {
    if (isOccupied) return undefined;
    async function takeFile() {
      // A rejected call counts as no file, and the dialog stays as it was.
      const path = await desktopAPI.migrationTakeImportFile().catch(() => null);
      if (!path) return;
      setIsOpen(true);
      // inspect first lets go of the package in hand, so a file opened while a preview is showing
      // takes its place.
      await inspect(path);
    }
    // The file may have been opened before there was a page.
    void takeFile();
    // The event is only a prompt: the path is fetched by takeFile. The returned value is the
    // effect's cleanup, so the page doesn't listen while it is occupied.
    return desktopAPI.onMigrationOpenImportFile(() => void takeFile());
  }, [setIsOpen, inspect, isOccupied]);

  function close() {
    // An import that is under way ends by itself, and its result is worth seeing.
    if (isImporting) return;
    setIsOpen(false);
    // Besides clearing the fields, this has the host give up a package that was unpacked but not
    // imported.
    wizard.reset();
  }

  // Submitting sends the passphrase while lockedPath is set, and otherwise imports only if this
  // holds; with neither, the dialog gets no submit handler. After a failed import the preview
  // stays but the start button is disabled, because the unpacked files are gone and a file has to
  // be chosen again.
  const isReady = preview && !isDone;
  return (
    <Dialog
      isOpen={isOpen}
      onClose={close}
      title="导入数据"
      description={
        isReady || lockedPath ? undefined : "从另一台电脑的备份继续，或使用同事分享的配置。这里已有的内容会保留。"
      }
      size="medium"
      onSubmit={lockedPath ? () => void wizard.submitPassphrase() : isReady ? () => void wizard.confirm() : undefined}
      actions={
        lockedPath ? (
          <>
            <Button type="button" disabled={isReading} onClick={wizard.cancelPassphrase}>
              返回
            </Button>
            <Button type="submit" kind="primary" isBusy={isReading} disabled={!wizard.passphrase}>
              打开备份
            </Button>
          </>
        ) : isDone ? (
          <Button type="button" kind="primary" onClick={close}>
            完成
          </Button>
        ) : (
          <>
            <Button
              type="button"
              icon={<FolderInput />}
              kind={preview ? "ordinary" : "primary"}
              isBusy={isReading}
              disabled={isImporting}
              onClick={() => void wizard.chooseFile()}
            >
              {preview ? "选择其他文件…" : "选择文件…"}
            </Button>
            {isReady && (
              <Button type="submit" kind="primary" isBusy={isImporting} disabled={outcome?.success === false}>
                开始导入
              </Button>
            )}
          </>
        )
      }
    >
      {lockedPath ? (
        <SecretInput
          label="备份口令"
          autoFocus
          description="这个备份已加密，请输入导出时设置的口令。"
          value={wizard.passphrase}
          error={wizard.passphraseError ?? undefined}
          readOnly={isReading}
          onChange={wizard.setPassphrase}
        />
      ) : isReading ? (
        <StatusNotice isLoading message="正在检查这个文件…" />
      ) : isDone ? (
        <Restored outcome={outcome} />
      ) : (
        <div className="flex flex-col gap-4">
          {outcome?.success === false && <StatusNotice message={outcome.error} />}
          {preview ? (
            <PackagePreview preview={preview} wizard={wizard} />
          ) : (
            <p className="flex items-center gap-2 text-control text-muted-foreground">
              <FileArchive aria-hidden className="size-4 shrink-0" />
              可以打开 .riziro-backup 和 .riziro-share 文件
            </p>
          )}
        </div>
      )}
    </Dialog>
  );
}

function Restored({ outcome }: { outcome: Extract<ImportOutcome, { success: true }> }) {
  // An empty restored list is still a success and gets its own sentence. With two entries A and B
  // the line reads "已导入：A、B".
  const { restored, warnings, hasReplaced } = outcome;
  const showReplaced = useAction("没能打开文件夹", desktopAPI.migrationShowReplaced);
  return (
    <div role="status" className="flex flex-col gap-3 text-control">
      <p className="flex items-start gap-2">
        <CircleCheck aria-hidden className="mt-0.5 size-4 shrink-0 text-success" />
        <span>{restored.length > 0 ? `已导入：${restored.join("、")}` : "没有新的内容。这里已有的都保持原样。"}</span>
      </p>
      {hasReplaced && (
        <p className="flex flex-wrap items-center gap-2">
          <span className="min-w-0 flex-1">
            被替换的和没有采用的内容都保存了一份。不需要时，可以在“设置 → 数据管理”里清理。
          </span>
          <Button type="button" size="small" onClick={() => showReplaced.run()}>
            打开文件夹
          </Button>
        </p>
      )}
      {warnings.length > 0 && (
        <ul className="flex max-h-60 list-disc flex-col gap-1 overflow-y-auto pl-5 text-caption text-muted-foreground select-text">
          {warnings.map((warning) => (
            <li key={warning} className="wrap-anywhere">
              {warning}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
