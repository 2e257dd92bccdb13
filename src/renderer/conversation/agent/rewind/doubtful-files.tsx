/** Files that changed while a command ran: only the person knows whether that was the command's work or their own. */
import type { RewindPlanItem } from "@riziro/shared/messages";
import { Checkbox } from "../../../ui/checkbox";
import { explain } from "./file-outcomes";
import { FileName, FileRows } from "./file-rows";

const TITLE = "命令运行期间变化的文件";

interface DoubtfulFilesProps {
  items: readonly RewindPlanItem[];
  namesRoot: boolean;
  isBusy: boolean;
  onInclude(itemIds: Set<string>): void;
}

export function DoubtfulFiles({ items, namesRoot, isBusy, onInclude }: DoubtfulFilesProps) {
  const included = items.filter(({ choice }) => choice!.isIncluded).map(({ itemId }) => itemId);
  const tick = (itemId: string, isTicked: boolean) =>
    onInclude(new Set(isTicked ? [...included, itemId] : included.filter((other) => other !== itemId)));
  return (
    <div inert={isBusy} className="rounded-md border border-line px-3 py-2">
      <Checkbox
        label={
          <span className="font-medium">
            {TITLE}
            <span className="ml-2 font-normal text-muted-foreground tabular-nums">
              已选 {included.length} / {items.length}
            </span>
          </span>
        }
        description="可能是 Agent 的命令改的，也可能是你当时保存的。勾选的会一并回退。"
        checked={included.length === items.length || (included.length > 0 && "mixed")}
        onChange={(isTicked) => onInclude(new Set(isTicked ? items.map(({ itemId }) => itemId) : []))}
      />
      <FileRows
        title={TITLE}
        // A file that the person has saved must not lie under hundreds of generated ones.
        items={items.toSorted((one, other) => Number(isNew(one)) - Number(isNew(other)))}
        nameOf={(item) => (
          <Checkbox
            label={<FileName item={item} namesRoot={namesRoot} />}
            checked={item.choice!.isIncluded}
            onChange={(isTicked) => tick(item.itemId, isTicked)}
          />
        )}
        remarkOf={remarkOf}
      />
    </div>
  );
}

const isNew = ({ action, choice }: RewindPlanItem) => action === "delete" || choice!.otherwise.action === "delete";

function remarkOf(item: RewindPlanItem) {
  const { action, choice, currentRevision, reason, detail } = item;
  if (action === "delete") return <span className="text-danger">将删除</span>;
  if (!choice!.isIncluded) {
    if (action === "restore") return "只撤销 Agent 直接做的改动";
    return ["unconfirmed-change", "already-restored"].includes(reason) ? "保持不变" : "保持不变，含 Agent 的改动";
  }
  if (action === "keep") return `无法回退：${explain(item)}`;
  if (detail) return detail;
  const words =
    currentRevision === "absent" ? "将找回" : reason === "clean-merge" ? "将恢复，之后的修改保留" : "将恢复";
  return <span className="text-primary">{words}</span>;
}
