/*
 * Asks about one Skill at a time whether it should get a routing card, and sends the answer to the
 * host. The candidates come from the caller, who is told through `onResolved` after each answer
 * that was stored. Until the caller's list catches up, the answered keys are remembered here, so
 * the banner moves on to the next Skill at once. With nobody left to ask about, it draws nothing.
 */
import type { SkillCardTarget } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { Button } from "../../ui/button";

interface CardReminderBannerProps {
  /** Skills without a card. */
  candidates: readonly { key: string; name: string; target: SkillCardTarget }[];
  onResolved(): void;
}

type Decision = "create" | "dismiss";

/** Proposes a card for one Skill after the other. */
export function CardReminderBanner({ candidates, onResolved }: CardReminderBannerProps) {
  const [resolved, setResolved] = useState<readonly string[]>([]);
  const [running, setRunning] = useState<Decision | null>(null);
  // Holds the key along with the message, so that the message shows only while that same Skill is
  // the one asked about.
  const [failed, setFailed] = useState<{ key: string; message: string } | null>(null);
  // An answered key is forgotten once it has left the candidates; should the Skill come back
  // later, it is asked about again. With a and b answered and b and c as candidates, b stays
  // remembered and c is pending.
  const stillResolved = resolved.filter((key) => candidates.some((candidate) => candidate.key === key));
  // Setting state while rendering makes React render again straight away. The comparison of
  // lengths ends this: the next pass has nothing more to drop.
  if (stillResolved.length < resolved.length) setResolved(stillResolved);
  const pending = candidates.filter(({ key }) => !stillResolved.includes(key));
  const [first] = pending;
  if (!first) return null;

  async function decide({ key, target }: (typeof candidates)[number], decision: Decision): Promise<void> {
    // One answer at a time, whichever button it came from.
    if (running) return;
    setRunning(decision);
    setFailed(null);
    try {
      await desktopAPI.resolveSkillCardReminder(target, decision);
      setResolved((before) => [...before, key]);
      if (decision === "create") toast.success("已创建路由卡片");
      onResolved();
    } catch (error) {
      // The key is not added to the resolved ones, so the same Skill stays in the banner and can
      // be answered again.
      setFailed({ key, message: failureText(error, "未能保存选择，请重试。") });
    } finally {
      setRunning(null);
    }
  }
  return (
    <section
      aria-label="路由卡片提醒"
      className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-md border border-border bg-background px-3.5 py-2.5 text-control"
    >
      <div role="status" className="min-w-60 flex-1 wrap-anywhere">
        <p className="font-medium">为「{first.name}」创建路由卡片？</p>
        <p className="text-caption text-muted-foreground">
          卡片可声明必需的工具、MCP 与能力，也可以限制为手动点名。默认卡不改变现有行为。
          {pending.length > 1 && ` 另有 ${pending.length - 1} 个待处理。`}
        </p>
        {failed?.key === first.key && (
          <p role="alert" className="text-caption text-danger">
            {failed.message}
          </p>
        )}
      </div>
      <div className="flex gap-2">
        <Button
          kind="quiet"
          disabled={running === "create"}
          isBusy={running === "dismiss"}
          onClick={() => void decide(first, "dismiss")}
        >
          {running === "dismiss" ? "保存中…" : "不再询问"}
        </Button>
        <Button
          disabled={running === "dismiss"}
          isBusy={running === "create"}
          onClick={() => void decide(first, "create")}
        >
          {running === "create" ? "创建中…" : "创建卡片"}
        </Button>
      </div>
    </section>
  );
}
