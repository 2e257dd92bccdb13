import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";

interface ConflictQuestionProps {
  isOpen: boolean;
  isBusy: boolean;
  onOverwrite(): void;
  /** Gives up the person's own changes. */
  onRevert(): void;
  onCancel(): void;
}

/** Whose text stays, when somebody else has written the file meanwhile. */
export function ConflictQuestion({ isOpen, isBusy, onOverwrite, onRevert, onCancel }: ConflictQuestionProps) {
  return (
    <Confirmation
      isOpen={isOpen}
      title="这个文件在打开后被别处改过"
      description="可能是 Agent 或别的窗口写入了新内容。覆盖会丢掉那些改动；载入会丢掉你还没保存的修改。"
      alternative={<Button onClick={onRevert}>载入新内容</Button>}
      confirmLabel="用我的内容覆盖"
      startsAtCancel
      isBusy={isBusy}
      onConfirm={onOverwrite}
      onCancel={onCancel}
    />
  );
}
