import type { ReactNode } from "react";
import { Spinner } from "../../ui/spinner";
import { Arrow, stepIndent } from "./step-line";
import { useElapsedSeconds } from "./use-elapsed-seconds";

/** What the heading of folded steps says while they go on. */
export function TaskProgressSummary({ completedSteps, startedAt }: { completedSteps: number; startedAt?: number }) {
  const seconds = useElapsedSeconds(true, startedAt);
  return (
    <>
      <Spinner />
      正在执行任务{completedSteps > 0 && ` · 已完成 ${completedSteps} 步`} · 持续 {seconds} 秒
      <Arrow isOpen={false} />
    </>
  );
}

/** The step that is under way, below that heading. */
export function CurrentStep({ children }: { children: ReactNode }) {
  return (
    <p
      className={`${stepIndent} flex h-7 items-center gap-1.5 text-control text-muted-foreground [&>svg]:size-4 [&>svg]:shrink-0`}
    >
      {children}
    </p>
  );
}
