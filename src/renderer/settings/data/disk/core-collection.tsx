/*
 * Takes the removal of deleted chat data on a Core through a preview, a retirement and a permanent
 * deletion, with a click for each. All of them run through one action, so that a single busy flag
 * locks the three main buttons. The preview unlocks the other two: both need it to be complete,
 * and the deletion needs files in it as well. Retirement and deletion end with a new preview, as
 * the former one no longer fits.
 */
import type { CoreStoragePreview } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { Disclosure } from "../../../ui/disclosure";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";

/**
 * Limits the list but not the count in its title: of 35 blockers the title says 35 and the list
 * shows 20.
 */
const MOST_BLOCKERS = 20;

/** What deleted chats have left on a Core. It goes in steps, each of which the person takes. */
export function CoreCollection() {
  const [preview, setPreview] = useState<CoreStoragePreview | null>(null);
  const [report, setReport] = useState("");
  const [isAsking, setIsAsking] = useState(false);
  // The step comes as an argument, so that each one closes the question and clears the former
  // report before it starts.
  const { run, isBusy } = useAction("Core 安全回收没有完成", async (step: () => Promise<void>) => {
    setIsAsking(false);
    setReport("");
    try {
      await step();
    } catch (error) {
      // After a failure it is not known what the Core holds now. Without a preview the later steps
      // stay locked until the person looks again.
      setPreview(null);
      setReport(failureText(error) || "无法确认 Core 回收结果，请重新预览。");
    }
  });
  const look = async () => setPreview(await desktopAPI.previewCoreGc());

  async function retire() {
    const { admissions, draftPins } = await desktopAPI.prepareCoreGc();
    // Said before the new preview is fetched, so that it can be read while that still runs.
    setReport(`已退役 ${admissions} 条终态准入和 ${draftPins} 条上传 pin；未删除文件。`);
    await look();
  }

  // The revision is that of the preview on the screen when the person confirmed, which ties the
  // deletion to what was shown.
  async function purge(revision: string) {
    const { deletedCount, freedBytes, errors } = await desktopAPI.purgeCoreGc(revision, "permanent");
    const failed = errors.length > 0 ? `${errors.length} 个文件处理失败。` : "";
    setReport(`已删除 ${deletedCount} 个文件（逻辑大小 ${freedBytes.toLocaleString()} 字节）。${failed}`);
    await look();
  }

  // False without a preview too. Being a const, it also narrows the preview, so the markup can
  // read its count without a test for null.
  const isComplete = preview?.complete === true;
  return (
    <SettingGroup title="Core 安全回收" description="仅回收已确认删除、且无存活引用的 Chat 数据。">
      <SettingRow label="已删除数据" description={stateOf(preview)}>
        <div className="flex flex-wrap justify-end gap-2">
          <Button disabled={isBusy} onClick={() => run(look)}>
            预览
          </Button>
          <Button disabled={isBusy || !isComplete} onClick={() => run(retire)}>
            退役已删除 Chat 的准入与上传 pin
          </Button>
          <Button
            tone="danger"
            disabled={isBusy || !isComplete || preview.eligibleCount === 0}
            onClick={() => setIsAsking(true)}
          >
            永久回收
          </Button>
        </div>
      </SettingRow>
      {isAsking && preview && (
        <SettingRow
          label={`永久删除预览中的 ${preview.eligibleCount} 个文件？不会创建备份；Core 会重新核对本次预览的版本。`}
        >
          <Button onClick={() => setIsAsking(false)}>取消</Button>
          <Button kind="primary" tone="danger" onClick={() => run(() => purge(preview.revision))}>
            确认永久删除
          </Button>
        </SettingRow>
      )}
      {preview && !isComplete && preview.blockers.length > 0 && (
        <div className="px-4 py-2">
          <Disclosure title={`查看阻塞原因（${preview.blockers.length} 项）`}>
            <ul className="flex flex-col gap-1 text-caption wrap-anywhere text-muted-foreground">
              {preview.blockers.slice(0, MOST_BLOCKERS).map((blocker) => (
                <li key={blocker}>{blocker}</li>
              ))}
            </ul>
          </Disclosure>
        </div>
      )}
      {report && (
        <p role="status" className="px-4 py-3 text-control">
          {report}
        </p>
      )}
    </SettingGroup>
  );
}

/**
 * An incomplete preview says nothing of its counts, even if it has some, since nothing can be
 * deleted on the strength of it.
 */
function stateOf(preview: CoreStoragePreview | null): string {
  if (!preview) return "先预览所属 Core 的引用和删除意图。";
  if (!preview.complete) return "引用清单不完整，不会删除文件。";
  return `${preview.eligibleCount} 个文件，${preview.eligibleBytes.toLocaleString()} 字节`;
}
