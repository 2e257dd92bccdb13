/*
 * Asks whether the person's text overwrites the changed file or gives way to it, and passes the
 * answer to its callbacks without writing or reading anything itself. A third button opens the
 * comparison of both texts on top of the question, which stays open beneath it.
 */
import { GitCompare } from "lucide-react";
import { lazy, Suspense, useState } from "react";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import type { TwoTexts } from "./text-comparison";

/**
 * `lazy` wants a module with a default export, so the named one is wrapped. The import starts when
 * the comparison is first rendered, and the `Suspense` around it shows nothing until then.
 */
const TextComparison = lazy(async () => ({ default: (await import("./text-comparison")).TextComparison }));

interface ConflictQuestionProps extends TwoTexts {
  isOpen: boolean;
  isBusy: boolean;
  onOverwrite(): void;
  /** Gives up the person's own changes. */
  onRevert(): void;
  onCancel(): void;
}

/** Whose text stays, when somebody else has written the file meanwhile. */
export function ConflictQuestion({ isOpen, isBusy, onOverwrite, onRevert, onCancel, ...texts }: ConflictQuestionProps) {
  const [isComparing, setIsComparing] = useState(false);
  return (
    <Confirmation
      isOpen={isOpen}
      title="这个文件在打开后被别处改过"
      description={
        <>
          <p>可能是 Agent 或别的窗口写入了新内容。覆盖会丢掉那些改动；载入会丢掉你还没保存的修改。</p>
          <p className="mt-2">
            <Button size="small" icon={<GitCompare />} onClick={() => setIsComparing(true)}>
              比较两份内容
            </Button>
          </p>
          <Suspense>{isComparing && <TextComparison {...texts} onClose={() => setIsComparing(false)} />}</Suspense>
        </>
      }
      alternative={<Button onClick={onRevert}>载入新内容</Button>}
      confirmLabel="用我的内容覆盖"
      startsAtCancel
      isBusy={isBusy}
      onConfirm={onOverwrite}
      onCancel={onCancel}
    />
  );
}
