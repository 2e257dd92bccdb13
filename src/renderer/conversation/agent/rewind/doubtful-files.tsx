/** Files that changed while a command ran, though something speaks for another hand: only the person knows whose it was. */
import type { RewindPlanItem } from "@riziro/shared/messages";
import { withRenames } from "@riziro/shared/sessions";
import { useId } from "react";
import { Checkbox } from "../../../ui/checkbox";
import { explain, type ShownItem } from "./file-outcomes";
import { FileName, FileRows } from "./file-rows";

interface DoubtfulFilesProps {
  items: readonly RewindPlanItem[];
  namesRoot: boolean;
  isBusy: boolean;
  onInclude(itemIds: Set<string>): void;
}

/** What one command may have changed is chosen as a whole: half of it would be neither the old state nor the new one. */
export function DoubtfulFiles({ items, namesRoot, isBusy, onInclude }: DoubtfulFilesProps) {
  const id = useId();
  const include = (group: string, isTicked: boolean) => {
    const going = items.filter(({ choice }) => (choice!.group === group ? isTicked : choice!.isIncluded));
    onInclude(new Set(going.map(({ itemId }) => itemId)));
  };
  return [...Map.groupBy(items, ({ choice }) => choice!.group)].map(([group, files]) => (
    <div key={group} inert={isBusy} className="rounded-md border border-line px-3 py-2">
      <Checkbox
        label={
          <span className="font-medium">
            <span id={`${id}-${group}`}>命令运行期间变化的文件</span>
            <span className="ml-2 font-normal text-muted-foreground tabular-nums">{withRenames(files).length}</span>
          </span>
        }
        description="可能是你自己或别的会话改的，所以保持不变。勾选后一并回退。"
        checked={files[0]!.choice!.isIncluded}
        onChange={(isTicked) => include(group, isTicked)}
      />
      <FileRows
        titleId={`${id}-${group}`}
        // A file that the person has saved must not lie under hundreds of generated ones.
        items={withRenames(files).toSorted((one, other) => Number(isNew(one)) - Number(isNew(other)))}
        renderName={(item) => <FileName item={item} namesRoot={namesRoot} />}
        remarkOf={remarkOf}
      />
    </div>
  ));
}

const isNew = ({ action, choice }: RewindPlanItem) => action === "delete" || choice!.otherwise.action === "delete";

function remarkOf(item: ShownItem) {
  const { action, choice, currentRevision, reason, detail } = item;
  if (action === "delete") return <span className="text-danger">将删除</span>;
  if (!choice!.isIncluded) {
    if (action === "restore") return "只撤销 Agent 直接做的改动";
    return ["unconfirmed-change", "already-restored"].includes(reason) ? "保持不变" : "保持不变，含 Agent 的改动";
  }
  if (action === "keep") return `无法回退：${explain(item)}`;
  if (detail) return detail;
  if (item.nameNow) return explain(item);
  const words =
    currentRevision === "absent" ? "将找回" : reason === "clean-merge" ? "将恢复，之后的修改保留" : "将恢复";
  return <span className="text-primary">{words}</span>;
}
