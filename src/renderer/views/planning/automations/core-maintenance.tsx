/*
 * Reads and repairs what a Core keeps beside its automations, using a single host call with
 * different operations. Opening the panel loads the mirrors and the outbox together with a
 * coreGeneration, and that number goes along with each later request. Changes reload everything
 * afterwards, while an event from the host renews just the outbox. Restoring or resolving a mirror
 * needs an inspection first, whose hash is sent back with the decision.
 */
import type { AutomationMaintenanceRequest } from "@riziro/shared/messages";
import { useEffect, useRef, useState, type ReactNode } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { AskingFirst } from "../../../ui/asking-first";
import { Button } from "../../../ui/button";

/**
 * An error takes precedence in the display: the text for pending or synced is used only where
 * there is none.
 */
interface Mirror {
  workspaceId: string;
  pending: boolean;
  error?: string;
}
interface QueuedNotice {
  id: string;
  automationName: string;
  /**
   * Shown as it comes. Only "uncertain" offers a retry, after a question that warns of a possible
   * second delivery.
   */
  status: string;
  error?: string;
}
interface Shown {
  mirrors: readonly Mirror[];
  outbox: readonly QueuedNotice[];
  /** Of the connection that told of them. What is decided here is for that one. */
  coreGeneration: number;
}
/** One copy as the person has seen it. */
interface Inspected {
  workspaceId: string;
  /**
   * The hash that the inspection returned. It goes back with the decision, so that the decision
   * names the exact content that was looked at.
   */
  expectedHash: string;
  count: number;
  /**
   * From the answer to the inspection, which may be later than the one in Shown.
   */
  coreGeneration: number;
}

/**
 * Checks the envelope only: a missing answer, a missing result or a coreGeneration that is not a
 * number throws. A generation of 0 passes, since its type is tested and not its truth. The shape
 * of the result is a cast and remains the caller's claim.
 */
async function ask<Result>(request: AutomationMaintenanceRequest): Promise<{ result: Result; coreGeneration: number }> {
  const answer = (await desktopAPI.automationMaintenance(request)) as Partial<{
    result: Result;
    coreGeneration: number;
  }> | null;
  const { result, coreGeneration } = answer ?? {};
  if (result === undefined || typeof coreGeneration !== "number") throw new Error("Core 维护响应无效");
  return { result, coreGeneration };
}

/**
 * One after the other, because the second request carries the generation that the first one
 * returned. The generation kept is that of the second answer, collected in latest.
 */
async function load(): Promise<Shown> {
  const { result: mirrors, coreGeneration } = await ask<Mirror[]>({ operation: "mirrors" });
  const { result: outbox, ...latest } = await ask<QueuedNotice[]>({ operation: "outbox", coreGeneration });
  return { mirrors, outbox, ...latest };
}

/** What a Core keeps of its automations beside its own data: a copy in each project, and notices that wait to be sent. */
export function AutomationMaintenancePanel() {
  // Null means closed, so there is no separate flag for it. Closing drops what was loaded, and
  // opening asks again.
  const [shown, setShown] = useState<Shown | null>(null);
  const [inspected, setInspected] = useState<Inspected | null>(null);
  const isOpen = shown !== null;

  // Loads before it sets anything: if that fails, the earlier contents stay. The inspection is
  // cleared because its hash belongs to the state before the reload.
  async function refresh(): Promise<void> {
    setShown(await load());
    setInspected(null);
  }
  // One action for all work started through run, so a running request disables the other buttons
  // too. Decisions are run by AskingFirst.
  const { run, isBusy } = useAction("没能完成", (work: () => Promise<void>) => work());
  const toggle = () => (isOpen ? setShown(null) : run(refresh));

  // Taken out of shown so that the effect depends on the number alone. Replacing the outbox makes
  // a new shown object but leaves this equal, and the subscription is kept.
  const coreGeneration = shown?.coreGeneration;
  // Numbers the outbox requests so that only the latest may write. If two changes come quickly,
  // they get 1 and 2; an answer to 1 that arrives after 2 was sent finds newest at 2 and is
  // dropped.
  const newest = useRef(0);
  useEffect(() => {
    if (coreGeneration === undefined) return;
    let isOver = false;
    const unsubscribe = desktopAPI.onAutomationChanged(() => {
      const current = ++newest.current;
      ask<QueuedNotice[]>({ operation: "outbox", coreGeneration }).then(
        ({ result: outbox }) => {
          // The updater leaves a closed panel closed: with null before, it returns null. The
          // mirrors and the generation are kept as they were.
          if (!isOver && current === newest.current) setShown((before) => before && { ...before, outbox });
        },
        () => {}, // What is shown stays until the person asks anew.
      );
    });
    // Unsubscribing stops new events, and the flag stops answers still under way from writing
    // after the panel is gone or the generation has changed.
    return () => {
      isOver = true;
      unsubscribe();
    };
  }, [coreGeneration]);

  // The request is spread last, so a coreGeneration of its own wins over the one shown. Decisions
  // about a mirror rely on this to keep the generation of their inspection.
  async function change(request: AutomationMaintenanceRequest): Promise<void> {
    await ask({ coreGeneration: shown!.coreGeneration, ...request });
    await refresh();
  }
  async function inspect(workspaceId: string): Promise<void> {
    const { result, ...answer } = await ask<{ hash: string; automations: readonly unknown[] }>({
      operation: "mirror_inspect",
      workspaceId,
      coreGeneration: shown!.coreGeneration,
    });
    setInspected({ workspaceId, expectedHash: result.hash, count: result.automations.length, ...answer });
  }
  /** Only for the copy that the person has seen. */
  const decide = (operation: "mirror_restore" | "mirror_resolve") => {
    // The count is for the display and is left out of the request; workspaceId, expectedHash and
    // coreGeneration go along. Callable only while inspected is set, which holds because its
    // buttons are rendered inside that block.
    const { count: _, ...seen } = inspected!;
    return change({ operation, ...seen });
  };

  return (
    <section className="flex flex-col items-start gap-3 px-3">
      <Button size="small" aria-expanded={isOpen} disabled={isBusy} onClick={toggle}>
        项目副本与通知队列
      </Button>
      {shown && (
        <div className="flex flex-col gap-4 self-stretch rounded-lg border border-border p-3 text-control">
          <div className="flex gap-2">
            <Button size="small" disabled={isBusy} onClick={() => run(refresh)}>
              刷新
            </Button>
            <Button size="small" disabled={isBusy} onClick={() => run(() => change({ operation: "mirrors_retry" }))}>
              重试副本同步
            </Button>
          </div>
          {shown.mirrors.length > 0 && (
            <ul aria-label="项目副本" className="flex flex-col gap-2">
              {shown.mirrors.map(({ workspaceId, pending, error }) => (
                <Line key={workspaceId} text={`${workspaceId} · ${error ?? (pending ? "待同步" : "已同步")}`}>
                  <Button size="small" kind="quiet" disabled={isBusy} onClick={() => run(() => inspect(workspaceId))}>
                    检查项目副本
                  </Button>
                </Line>
              ))}
            </ul>
          )}
          {inspected && (
            <div role="status" className="flex flex-col gap-2 rounded-md bg-muted p-3">
              <p className="wrap-anywhere">
                已检查 {inspected.workspaceId}，包含 {inspected.count} 个任务。恢复后任务保持暂停。
              </p>
              <div className="flex flex-wrap gap-2">
                <Decision
                  label="从项目副本恢复"
                  question="将项目副本中的较新任务恢复到当前 Core？"
                  isDisabled={isBusy}
                  decide={() => decide("mirror_restore")}
                />
                <Decision
                  label="以 Core 为准解决冲突"
                  question="使用当前 Core 数据覆盖已检查的项目副本？"
                  isDisabled={isBusy}
                  decide={() => decide("mirror_resolve")}
                />
              </div>
            </div>
          )}
          <div className="flex flex-col gap-2">
            <h3 className="text-caption text-muted-foreground">通知队列（{shown.outbox.length}）</h3>
            {shown.outbox.length > 0 && (
              <ul className="flex flex-col gap-2">
                {shown.outbox.map(({ id, automationName, status, error }) => (
                  <Line key={id} text={[automationName, status, error].filter(Boolean).join(" · ")}>
                    {status === "uncertain" && (
                      <Decision
                        label="确认并重试通知"
                        question="该通知可能已经送达。重试可能重复发送，确定继续？"
                        isDisabled={isBusy}
                        decide={() => change({ operation: "notification_retry", id })}
                      />
                    )}
                  </Line>
                ))}
              </ul>
            )}
          </div>
        </div>
      )}
    </section>
  );
}

/**
 * Long ids and error texts may break anywhere, so they do not push the button out of the panel.
 */
const Line = ({ text, children }: { text: string; children: ReactNode }) => (
  <li className="flex flex-wrap items-center gap-2">
    <span className="min-w-0 flex-1 basis-48 wrap-anywhere">{text}</span>
    {children}
  </li>
);

interface DecisionProps {
  label: string;
  question: string;
  isDisabled: boolean;
  /**
   * The promise lets AskingFirst follow the work to its end and report a failure.
   */
  decide(): Promise<void>;
}

/**
 * The click opens the question, and decide runs only once that is confirmed. The ask in here is
 * the function that AskingFirst hands to its child, not the request function of the same name
 * above.
 */
const Decision = ({ label, question, isDisabled, decide }: DecisionProps) => (
  <AskingFirst title={question} description="" confirmLabel={label} failure="没能完成" action={decide}>
    {(ask) => (
      <Button size="small" disabled={isDisabled} onClick={ask}>
        {label}
      </Button>
    )}
  </AskingFirst>
);
